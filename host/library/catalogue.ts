import { readFileSync } from "node:fs"
import { resolve, sep } from "node:path"
import { isDocKind } from "../../common/fileKinds.ts"
import { isRecord, listOf, textOf } from "../../common/json.ts"
import type { LibraryEntry } from "../../common/records/library.ts"
import { readJson, setAside, writeJson } from "../files/jsonFile.ts"

/**
 * The list of all documents, newest first. It is read from the disk each time, because the agent works in its folder
 * too and may have changed it.
 */
export interface Catalogue {
  list(): LibraryEntry[]
  find(id: string): LibraryEntry | undefined
  /** Replaces the list by what `rule` makes of it. Throws when it cannot be written. */
  change(rule: (entries: readonly LibraryEntry[]) => readonly LibraryEntry[]): void
  /** The document's file, or null when the list names one outside the Library folder. */
  fileOf(entry: LibraryEntry | undefined): string | null
}

export function createCatalogue(folder: string): Catalogue {
  const file = resolve(folder, "index.json")

  /** A damaged list reads as empty and stays where it is, so that whoever mistyped it can correct it. */
  function list(): LibraryEntry[] {
    try {
      return entriesOf(JSON.parse(readFileSync(file, "utf8")))
    } catch {
      return []
    }
  }

  return {
    list,
    find: (id) => list().find((entry) => entry.id === id),
    change(rule) {
      const content: unknown = readJson(file, [])
      if (!Array.isArray(content)) setAside(file)
      if (!writeJson(file, rule(entriesOf(content))))
        throw new Error("The list of the Library's documents could not be written.")
    },
    fileOf: (entry) => (entry ? resolveLibFile(folder, entry.file) : null),
  }
}

function resolveLibFile(folder: string, file: string): string | null {
  const path = resolve(folder, file)
  return path.startsWith(resolve(folder) + sep) ? path : null
}

const entriesOf = (content: unknown): LibraryEntry[] =>
  listOf(content)
    .filter(isRecord)
    .flatMap((record) => entryOf(record) ?? [])

/** Entries that people or agents wrote may lack fields. */
function entryOf(record: Record<string, unknown>): LibraryEntry | null {
  const { id, kind, bytes, createdAt, sourceChatId } = record
  if (typeof id !== "string") return null
  return {
    ...record,
    id,
    title: textOf(record.title),
    description: textOf(record.description),
    kind: isDocKind(kind) ? kind : "html",
    file: textOf(record.file),
    bytes: Number(bytes) || 0,
    createdAt: Number(createdAt) || 0,
    sourceChatId: textOf(sourceChatId) || null,
  }
}
