import { Blob } from "node:buffer"
import { setImmediate as letOthersRun } from "node:timers/promises"
import type { JsonRecord } from "../../../common/json.ts"

const LONG_ENTRY_CHARS = 256 * 1024

/**
 * The body as JSON. Its pictures may have sixty megabytes: written in one go they would hold up every other answer that
 * streams at the time, so the lists in it are written entry by entry.
 */
export async function encodeBody(body: JsonRecord): Promise<Blob> {
  const parts: Buffer[] = []
  const write = (text: string) => parts.push(Buffer.from(text))
  const fields = Object.entries(body).filter(([, value]) => value !== undefined)
  for (const [index, [name, value]] of fields.entries()) {
    write(`${index === 0 ? "{" : ","}${JSON.stringify(name)}:`)
    if (!Array.isArray(value) || value.length === 0) {
      write(JSON.stringify(value, wholeCharacters))
      continue
    }
    for (const [at, entry] of value.entries()) {
      const text = JSON.stringify(entry, wholeCharacters)
      write(at === 0 ? "[" : ",")
      write(text)
      if (text.length > LONG_ENTRY_CHARS) await letOthersRun()
    }
    write("]")
  }
  write("}")
  return new Blob(parts)
}

/** Texts are shortened on many ways here. Half an emoji at such a cut makes providers refuse the whole request. */
function wholeCharacters(_key: string, value: unknown): unknown {
  return typeof value === "string" ? value.toWellFormed() : value
}
