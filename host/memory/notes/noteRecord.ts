import { noteExcerpt } from "../../../common/notes/noteExcerpt.ts"
import { memoryNoteKinds } from "../../../common/notes/noteKinds.ts"
import { foldedName } from "../../../common/notes/noteNames.ts"
import { extractWikiLinks } from "../../../common/notes/wikilinks.ts"
import type { MemoryNote, NoteType } from "../../../common/records/memory.ts"
import { searchForm } from "../../../common/searchFor.ts"
import { fmtScalar, KNOWN_KEYS, type KnownKey, keyOf, type ParsedNote, parseFrontmatter } from "./frontmatter.ts"

/** What a note file says. */
export interface NoteFields {
  /** The file's name without ".md". */
  readonly name: string
  readonly type: NoteType
  readonly scope: string
  readonly scopeName: string | undefined
  readonly tags: readonly string[]
  readonly created: number
  readonly updated: number
  readonly pinned: boolean
  readonly sourceChatId: string | undefined
  readonly artifactId: string | undefined
  /** Header lines of other programs and of the user's own. */
  readonly rawExtra: readonly string[]
  readonly content: string
}

/** A note in memory. It is never changed, only replaced. */
export interface NoteRecord extends NoteFields {
  readonly links: readonly string[]
  readonly excerpt: string
  /** What a search looks at, as `searchForm` has it. */
  readonly searched: { readonly name: string; readonly tags: readonly string[]; readonly text: string }
}

export interface FileTimes {
  readonly created: number
  readonly modified: number
}

/** Names are compared in this form everywhere. */
export const noteKey = (name: string): string => foldedName(name.trim())

export const isNoteType = (type: unknown): type is NoteType => memoryNoteKinds.some(({ key }) => key === type)

/** Line breaks as notes are kept: single line feeds, and no blank lines around the text. */
export const normalizeBody = (text: string): string =>
  text
    .replace(/\r\n/g, "\n")
    .replace(/^(?:[^\S\n]*\n)+/, "")
    .replace(/\n+$/, "")

export function noteRecord(fields: NoteFields): NoteRecord {
  const { name, tags, content } = fields
  return {
    links: extractWikiLinks(content),
    excerpt: noteExcerpt(content),
    searched: { name: searchForm(name), tags: tags.map(searchForm), text: searchForm(content) },
    // Last: the engine keeps thousands of objects in one shape then, and reads them faster.
    ...fields,
  }
}

/** Never fails: what a header leaves out or says wrongly has a default. */
export function buildNote(name: string, text: string, times: FileTimes): NoteRecord {
  const { data, body, rawExtra } = parseFrontmatter(text)
  return noteRecord({
    name,
    type: isNoteType(data.type) ? data.type : "fact",
    scope: fieldText(data.scope) || "global",
    scopeName: fieldText(data.scopeName),
    tags: readTags(data.tags),
    created: parseDateMs(data.created, times.created),
    updated: parseDateMs(data.updated, times.modified),
    pinned: data.pinned === true || data.pinned === "true",
    sourceChatId: fieldText(data.source),
    artifactId: fieldText(data.artifact),
    rawExtra,
    content: normalizeBody(body),
  })
}

type Entry = ParsedNote["data"][keyof ParsedNote["data"]]

const fieldText = (value: Entry): string | undefined =>
  (Array.isArray(value) ? value.join(", ") : String(value ?? "")) || undefined

function readTags(value: Entry): readonly string[] {
  const items = Array.isArray(value) ? value : value === undefined ? [] : [value]
  return items.map((item) => String(item).trim()).filter(Boolean)
}

function parseDateMs(value: Entry, fallback: number): number {
  const time = typeof value === "number" ? value : typeof value === "string" ? Date.parse(value) : Number.NaN
  return isPossibleTime(time) ? time : Math.round(fallback)
}

/** Beyond this a date cannot be written. */
const isPossibleTime = (time: number): boolean => Math.abs(time) <= 8.64e15

/** The whole text of a new note's file. */
export function serializeNote(note: NoteFields): string {
  const own = KNOWN_KEYS.filter((key) => !isOf(key, note.rawExtra)).flatMap((key) => headerLine(key, note) ?? [])
  return `${["---", ...own, ...note.rawExtra, "---", note.content].join("\n")}\n`
}

/** Whether another program uses the key for something of its own. */
export const isOf = (key: KnownKey, lines: readonly string[]): boolean => lines.some((line) => keyOf(line) === key)

/** How the header says one thing of a note; undefined when it says nothing of it. */
export function headerLine(key: KnownKey, note: NoteFields): string | undefined {
  const line = (value: string | undefined) => (value ? `${key}: ${fmtScalar(value)}` : undefined)
  switch (key) {
    case "type":
      return `type: ${note.type}`
    case "scope":
      return line(note.scope)
    case "scopeName":
      return line(note.scopeName)
    case "tags":
      return note.tags.length > 0 ? `tags: [${note.tags.map(fmtScalar).join(", ")}]` : undefined
    case "created":
      return `created: ${new Date(note.created).toISOString()}`
    case "updated":
      return `updated: ${new Date(note.updated).toISOString()}`
    case "pinned":
      return note.pinned ? "pinned: true" : undefined
    case "source":
      return line(note.sourceChatId)
    case "artifact":
      return line(note.artifactId)
  }
}

/** What the page and the model get to know of a note beside its text. Optional fields are absent rather than empty. */
export function describeNote(note: NoteRecord, backlinks: readonly string[]): MemoryNote {
  const { name, type, scope, scopeName, tags, created, updated, pinned, sourceChatId, artifactId } = note
  return {
    name,
    type,
    scope,
    ...(scopeName !== undefined && { scopeName }),
    tags,
    created,
    updated,
    ...(pinned && { pinned }),
    ...(sourceChatId !== undefined && { sourceChatId }),
    ...(artifactId !== undefined && { artifactId }),
    links: note.links,
    backlinks,
    excerpt: note.excerpt,
    bytes: note.content.length,
  }
}
