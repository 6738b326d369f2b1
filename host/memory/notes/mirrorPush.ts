import { createHash } from "node:crypto"
import type { PlannedOp, Shadow, ShadowEntry } from "../mirrorRecords.ts"
import { type NoteRecord, noteKey } from "./noteRecord.ts"
import type { VaultStore } from "./vaultStore.ts"

export interface PushPlan {
  /** The folder that the shadow describes from now on. */
  readonly folder: string
  readonly shadow: Shadow
  /** Everything on the server has to be looked through again. */
  readonly startsOver: boolean
  readonly ops: readonly PlannedOp[]
}

type Fingerprinted = Pick<NoteRecord, "name" | "content" | "type" | "scope" | "tags" | "pinned"> & {
  readonly [Name in "scopeName" | "sourceChatId" | "artifactId"]: string | null | undefined
}

/** Times are left out: a note that was only saved again is the same. */
export function noteHash(note: Fingerprinted): string {
  const { name, content, type, scope, scopeName, tags, pinned, sourceChatId, artifactId } = note
  const fields = {
    name,
    content,
    type,
    scope,
    scopeName: scopeName || null,
    tags,
    pinned,
    source: sourceChatId || null,
    artifact: artifactId || null,
  }
  return createHash("sha1").update(JSON.stringify(fields)).digest("hex")
}

/**
 * What has to be told to the server. Null when the folder cannot be reached, or is an empty one in the place of the
 * known one, as where a drive is missing: its notes are then not gone. Another folder with notes is merged like one that
 * was just linked, because what was agreed is about other files.
 */
export function planPush(store: VaultStore, known: Shadow, knownFolder: string | undefined): PushPlan | null {
  store.scan()
  const folder = store.identity
  const startsOver = knownFolder !== undefined && knownFolder !== folder
  if (folder === null || (startsOver && store.notes().length === 0)) return null
  const shadow = startsOver ? {} : known
  return { folder, shadow, startsOver, ops: buildOps(store, shadow) }
}

/** Notes that differ from what was agreed, then those that are gone. */
function buildOps(store: VaultStore, shadow: Shadow): readonly PlannedOp[] {
  const entryOf = shadowByName(shadow, store)
  const newestFirst = [...store.notes()].sort((a, b) => b.updated - a.updated)
  const upserts = newestFirst.flatMap((note): readonly PlannedOp[] => {
    const entry = entryOf.get(noteKey(note.name))
    const hash = noteHash(note)
    return entry?.hash === hash ? [] : [{ key: noteKey(note.name), hash, op: upsertOf(note, entry) }]
  })
  const deletions = Object.values(shadow)
    .filter((entry) => !store.holds(nameHere(entry, store)))
    .map((entry): PlannedOp => {
      const { name, revision } = entry
      return { key: noteKey(nameHere(entry, store)), hash: "", op: { op: "delete", name, base_revision: revision } }
    })
  return [...upserts, ...deletions]
}

export const nameHere = ({ name, here }: ShadowEntry, store: VaultStore): string => here ?? store.nameHere(name)

/** Entries by the keys of their notes here. */
export function shadowByName(shadow: Shadow, store: VaultStore): ReadonlyMap<string, ShadowEntry> {
  const entries = Object.values(shadow).map((entry) => [noteKey(nameHere(entry, store)), entry] as const)
  // Of two that are thought to be one note, it is the one with its very name.
  return new Map([...entries, ...entries.filter(([key, { name }]) => key === noteKey(name))])
}

function upsertOf(note: NoteRecord, entry: ShadowEntry | undefined): PlannedOp["op"] {
  const isStoredOtherwise = entry !== undefined && noteKey(entry.name) !== noteKey(note.name)
  return {
    op: "upsert",
    name: isStoredOtherwise ? entry.name : note.name,
    content: note.content,
    type: note.type,
    scope: note.scope,
    scope_name: note.scopeName ?? null,
    tags: note.tags,
    pinned: note.pinned,
    source_chat_id: note.sourceChatId ?? null,
    artifact_id: note.artifactId ?? null,
    base_revision: entry?.revision ?? null,
    created_at: new Date(note.created).toISOString(),
  }
}
