import type { Readable } from "node:stream"

/** A longer line is nothing that a program says. */
const MAX_LINE_CHARS = 32 * 1024 * 1024

/** Hands over what arrives as whole lines, all those of one piece together. */
export function readLines(output: Readable | null, take: (lines: readonly string[]) => void) {
  let begun = ""
  output?.setEncoding("utf8").on("data", (text: string) => {
    const [first = "", ...rest] = text.split("\n")
    begun += first
    const next = rest.pop()
    if (next !== undefined) {
      take([begun, ...rest])
      begun = next
    } else if (begun.length > MAX_LINE_CHARS) begun = "" // its rest will be no JSON either
  })
  return { finish: () => take([begun]) }
}
