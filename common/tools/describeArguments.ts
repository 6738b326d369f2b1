import { isRecord, type JsonRecord } from "../json.ts"
import { inItsLines, inOneLine } from "./visibleText.ts"

/** The arguments of a call, a line or more each, as whoever is asked about it reads them. */
export const describeArguments = (args: JsonRecord): string =>
  longLast(Object.entries(args).map(([key, value]) => describeArgument(key, value))).join("\n")

/** `title` is what the user calls the thing whose id the value is. */
export const describeArgument = (key: string, value: unknown, title?: string): string =>
  `${labelOf(key)}: ${title ? `${inOneLine(title)} (${worded(value)})` : worded(value)}`

/** No long text pushes the rest out of sight. */
export const longLast = (lines: readonly string[]): readonly string[] => [
  ...lines.filter((line) => !isLong(line)),
  ...lines.filter(isLong),
]

const isLong = (line: string) => line.length > 200 || line.includes("\n")
const labelOf = (key: string) => inOneLine(key.charAt(0).toUpperCase() + key.slice(1).replaceAll("_", " "))

/** An empty text deletes what was there before, so it has to be seen. */
const worded = (value: unknown): string => (value === null ? "" : wordedFully(value)) || "[nothing]"

function wordedFully(value: unknown): string {
  if (typeof value === "string") return inItsLines(value)
  if (!Array.isArray(value)) return inOneLine(quoted(value))
  const items = value.map(quoted).map(inOneLine)
  return items.join(items.some((item) => item.length > 40) ? "\n  " : ", ")
}

/** In quotes no text can look like a part of the list or record that holds it. */
function quoted(value: unknown): string {
  if (Array.isArray(value)) return `[${value.map(quoted).join(", ")}]`
  if (!isRecord(value)) return JSON.stringify(value)
  const fields = Object.entries(value).map(([key, field]) => {
    const text = isRecord(field) ? `{${quoted(field)}}` : quoted(field)
    return `${/^\w+$/.test(key) ? key : JSON.stringify(key)}: ${text}`
  })
  return fields.join(", ")
}
