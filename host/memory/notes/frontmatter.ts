/** What a value in the header of a note can be. */
export type HeaderValue = string | number | boolean
type HeaderEntry = HeaderValue | readonly HeaderValue[]

/** The keys that are ours, in the order in which they are written. Every other line belongs to others. */
export const KNOWN_KEYS = [
  "type",
  "scope",
  "scopeName",
  "tags",
  "created",
  "updated",
  "pinned",
  "source",
  "artifact",
] as const
export type KnownKey = (typeof KNOWN_KEYS)[number]

export interface ParsedNote {
  readonly data: Readonly<Partial<Record<KnownKey, HeaderEntry>>>
  readonly body: string
  /** The header lines that are not ours, as they were. */
  readonly rawExtra: readonly string[]
}

const HEADER = /^(\s*---[^\S\n]*\n)([\s\S]*?)(\n---[^\S\n]*(?:\n|$))/
const LIST_ITEM = /^-\s+(.*)$/
const FENCE = /^---\s*$/

/** A text in pieces that make it up again. One without a header is all body. */
export function splitNote(text: string) {
  const [head = "", opening = "", header = "", closing = ""] = HEADER.exec(text) ?? []
  return { opening, header, closing, body: text.slice(head.length) }
}

/** Takes a note's text apart. What cannot be read in a header is carried along. */
export function parseFrontmatter(text: string): ParsedNote {
  const { opening, header, body } = splitNote(text.replace(/^\uFEFF/, ""))
  if (!opening) return { data: {}, body, rawExtra: [] }
  const { data, lines } = readHeader(header.split(/\r?\n/))
  const rawExtra = lines.flatMap(({ line, owner }) => (owner === "others" ? line : []))
  return { data, rawExtra, body: body.trim() ? body : "" }
}

interface HeaderLine {
  readonly line: string
  /** The key of ours that it belongs to. Blank lines and stray fences are nobody's. */
  readonly owner: KnownKey | "others" | "nobody"
}

export function readHeader(given: readonly string[]): {
  readonly data: ParsedNote["data"]
  readonly lines: readonly HeaderLine[]
} {
  const data: Partial<Record<KnownKey, HeaderEntry>> = {}
  const lines: HeaderLine[] = []
  /** The last key of ours, while nothing else has come. */
  let openKey: KnownKey | null = null
  /** The values of one of our keys that follow as dash lines. */
  let openList: HeaderValue[] | null = null
  /** Whether the last line was another's, so that indented and blank lines after it are too. */
  let isForeign = false

  for (const line of given) {
    const add = (owner: HeaderLine["owner"]) => void lines.push({ line, owner })
    const trimmed = line.trim()
    const item = LIST_ITEM.exec(trimmed)
    if (item && openList && openKey) {
      openList.push(parseScalar(item[1]!))
      add(openKey)
      continue
    }
    const isNested = trimmed === "" || /^\s/.test(line) || item !== null || trimmed.startsWith("#")
    if (isForeign && isNested) {
      add("others")
      continue
    }
    // A second fence would end the header too early when the note is written again.
    if (trimmed === "" || FENCE.test(line)) {
      add("nobody")
      continue
    }
    if (trimmed.startsWith("#")) {
      add("others")
      continue
    }
    // What goes on in a way that is not read here is another program's, from its first line on.
    if (openKey && /^\s/.test(line)) {
      for (const [index, known] of lines.entries()) {
        if (known.owner === openKey) lines[index] = { ...known, owner: "others" }
      }
    }
    openList = null
    openKey = null
    isForeign = false
    const key = keyOf(line)
    if (!isKnownKey(key)) {
      add("others")
      isForeign = true
      continue
    }
    add(key)
    openKey = key
    const { value } = splitValue(line)
    if (NOTHING.test(value)) data[key] = openList = []
    else if (/^\[.*\]$/.test(value)) data[key] = splitInlineList(value.slice(1, -1))
    // Other programs write several tags without brackets too.
    else data[key] = key === "tags" && !/^["']/.test(value) ? splitInlineList(value) : parseScalar(value)
  }
  return { data, lines }
}

/** What stands before the colon, without the quotes that some programs put around it. An indented line has none. */
export const keyOf = (line: string): string => /^(["']?)([^\s"':][^"':]*)\1\s*:/.exec(line)?.[2]?.trim() ?? ""

const NOTHING = /^(?:[Nn]ull|NULL|~)?$/
const VALUE = /^\s*(|\[.*?\]|"(?:[^"\\]|\\.)*"|'[^']*'|[^\s"'[#].*?)(\s+#.*)?$/

/** What stands behind the colon, and the comment after it with the space between them. */
export function splitValue(line: string): { readonly value: string; readonly comment: string } {
  const text = line.slice(line.indexOf(":") + 1).trimEnd()
  const [, value = text.trim(), comment = ""] = VALUE.exec(text) ?? []
  return { value, comment }
}

const isKnownKey = (key: string): key is KnownKey => (KNOWN_KEYS as readonly string[]).includes(key)

const NUMBER = /^-?\d+(?:\.\d+)?$/

function parseScalar(text: string): HeaderValue {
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
function splitInlineList(text: string): HeaderValue[] {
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

const READS_DIFFERENTLY = /^$|^["'\s\-[#]|\s$|\s#|[\r\n,\]'"]|^(?:true|false|[Nn]ull|NULL|~)$/
/** We would read these back as they are, but other programs take the header for broken. */
const BREAKS_YAML = /^[&*!|>%@`{}?]|:\s|:$/

/** One value as it stands in a header, in quotes where it would otherwise read back as something else. */
export function fmtScalar(value: HeaderValue): string {
  if (typeof value !== "string") return String(value)
  const needsQuotes = READS_DIFFERENTLY.test(value) || NUMBER.test(value) || BREAKS_YAML.test(value)
  return needsQuotes ? JSON.stringify(value) : value
}
