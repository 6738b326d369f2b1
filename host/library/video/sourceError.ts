import { readFileSync } from "node:fs"
import { SourceMap } from "node:module"
import { join } from "node:path"
import { messageOf } from "../../../common/failure.ts"

const MAX_ERROR_CHARS = 1_500
/** The toolchain's own calls, and its account of where it has looked for a package. */
const NOISE = /^\s+at |^resolve '|^undefined$/

/** A failure of a render, as far as it is about the project's own files. */
export function sourceError(error: unknown, project: string, bundle: string): string {
  const lines = messageOf(error).replaceAll(`${project}/`, "").replaceAll(`${project}\\`, "").split("\n")
  const first = lines.findIndex((line) => /\bsrc[\\/][\w./\\-]+:\d/.test(line))
  const own = lines.slice(Math.max(0, first))
  const end = own.findIndex((line, index) => index > 0 && NOISE.test(line))
  const text = own.slice(0, end < 0 ? undefined : end).join("\n")
  return `${placeOf(error, bundle)}${text}`.slice(0, MAX_ERROR_CHARS).trim()
}

/** What is thrown while a frame is drawn names places in the compiled project only. */
function placeOf(error: unknown, bundle: string): string {
  if (!(error instanceof Error)) return ""
  const frame = "frame" in error && typeof error.frame === "number" ? `frame ${error.frame}` : ""
  const place = [sourceLineOf(error.stack ?? "", bundle), frame].filter(Boolean).join(", ")
  return place && `${place}: `
}

function sourceLineOf(stack: string, bundle: string): string {
  const calls = [...stack.matchAll(/\/bundle\.js:(\d+):(\d+)/g)]
  if (calls.length === 0) return ""
  try {
    const map = new SourceMap(JSON.parse(readFileSync(join(bundle, "bundle.js.map"), "utf8")))
    for (const [, line, column] of calls) {
      const entry = map.findEntry(Number(line) - 1, Number(column) - 1)
      if (!("originalSource" in entry) || entry.originalSource.includes("node_modules")) continue
      const [file] = /\bsrc\/.*/.exec(entry.originalSource) ?? []
      if (file) return `${file}:${entry.originalLine + 1}`
    }
  } catch {
    // The message is worth more than nothing.
  }
  return ""
}
