/** What a value in the header of a note can be. */
export type HeaderValue = string | number | boolean
type HeaderEntry = HeaderValue | readonly HeaderValue[]

/** The keys that are ours, in the order in which they are written. Every other line belongs to the user. */
const KNOWN_KEYS = ["type", "scope", "scopeName", "tags", "created", "updated", "pinned", "source", "artifact"] as const
export type KnownKey = (typeof KNOWN_KEYS)[number]

export interface ParsedNote {
  readonly data: Readonly<Partial<Record<KnownKey, HeaderEntry>>>
  readonly body: string
  /** The header lines that are not ours, as they were. */
  readonly rawExtra: readonly string[]
}

const HEADER = /^\s*---[^\S\n]*\n([\s\S]*?)\n---[^\S\n]*(?:\n|$)/
const LIST_ITEM = /^-\s+(.*)$/
const FENCE = /^---\s*$/

/** Takes a note's text apart. A text without a header is all body; what cannot be read in a header is carried along. */
export function parseFrontmatter(text: string): ParsedNote {
  const plain = text.replace(/^\uFEFF/, "")
  const header = HEADER.exec(plain)
  if (!header) return { data: {}, body: plain, rawExtra: [] }
  const body = plain.slice(header[0].length)
  return { ...readHeader(header[1]!.split(/\r?\n/)), body: body.trim() ? body : "" }
}

function readHeader(lines: readonly string[]): Pick<ParsedNote, "data" | "rawExtra"> {
  const data: Partial<Record<KnownKey, HeaderEntry>> = {}
  const rawExtra: string[] = []
  /** The values of one of our keys that follow as dash lines. */
  let openList: HeaderValue[] | null = null
  /** Whether the last line was the user's, so that indented and blank lines after it are too. */
  let isForeign = false

  for (const line of lines) {
    const trimmed = line.trim()
    const item = LIST_ITEM.exec(trimmed)
    if (item && openList) {
      openList.push(parseScalar(item[1]!))
      continue
    }
    const isNested = trimmed === "" || /^\s/.test(line) || item !== null || trimmed.startsWith("#")
    if (isForeign && isNested) {
      rawExtra.push(line)
      continue
    }
    // A second fence would end the header too early when the note is written again.
    if (trimmed === "" || FENCE.test(line)) continue
    if (trimmed.startsWith("#")) {
      rawExtra.push(line)
      continue
    }
    openList = null
    isForeign = false
    const colon = line.indexOf(":")
    const key = /^\s/.test(line) ? "" : line.slice(0, Math.max(colon, 0)).trim()
    if (!isKnownKey(key)) {
      rawExtra.push(line)
      isForeign = true
      continue
    }
    const value = line.slice(colon + 1).trim()
    if (value === "") data[key] = openList = []
    else data[key] = /^\[.*\]$/.test(value) ? splitInlineList(value.slice(1, -1)) : parseScalar(value)
  }
  return { data, rawExtra }
}

const isKnownKey = (key: string): key is KnownKey => (KNOWN_KEYS as readonly string[]).includes(key)

const NUMBER = /^-?\d+(?:\.\d+)?$/

export function parseScalar(text: string): HeaderValue {
  const value = text.trim()
  const quoted = /^"((?:[^"\\]|\\[\s\S])*)"/.exec(value)
  if (quoted) return quoted[1]!.replace(/\\(["\\])/g, "$1")
  const literal = /^'([^']*)'/.exec(value)
  if (literal) return literal[1]!
  const bare = value.replace(/\s+#[\s\S]*$/, "").trim()
  if (bare === "true" || bare === "false") return bare === "true"
  return NUMBER.test(bare) ? Number(bare) : bare
}

/** The items between the brackets of `[a, "b, c"]`. A quote counts only at the start of an item. */
export function splitInlineList(text: string): HeaderValue[] {
  const items: string[] = []
  let item = ""
  let quote = ""
  for (let index = 0; index < text.length; index++) {
    const character = text[index]!
    if (quote) {
      item += character
      if (character === "\\" && quote === '"') item += text[++index] ?? ""
      else if (character === quote) quote = ""
    } else if (character === ",") {
      items.push(item)
      item = ""
    } else {
      if ((character === '"' || character === "'") && item.trim() === "") quote = character
      item += character
    }
  }
  return [...items, item].filter((one) => one.trim() !== "").map(parseScalar)
}

const READS_DIFFERENTLY = /^$|^["'\s\-[#]|\s$|\s#|[\r\n,\]'"]|^(?:true|false)$/
/** We would read these back as they are, but other programs take the header for broken. */
const BREAKS_YAML = /^[&*!|>%@`{}?]|:\s|:$/

/** One value as it stands in a header, in quotes where it would otherwise read back as something else. */
export function fmtScalar(value: HeaderValue): string {
  if (typeof value !== "string") return String(value)
  const needsQuotes = READS_DIFFERENTLY.test(value) || NUMBER.test(value) || BREAKS_YAML.test(value)
  return needsQuotes ? JSON.stringify(value) : value
}
