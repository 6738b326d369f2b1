import type { MemoryNote, NoteType } from "../../../common/records/memory.ts"
import type { FormKey } from "../../state/unsaved/unsaved.ts"

export type FullNote = MemoryNote & { readonly content: string }

/** What of a note can be written and chosen. */
export interface NoteForm {
  readonly name: string
  readonly content: string
  readonly type: NoteType
  readonly scope: string
  readonly scopeName?: string
  readonly tags: readonly string[]
  readonly pinned: boolean
  readonly sourceChatId?: string
  readonly artifactId?: string
}

export const emptyNote: NoteForm = { name: "", content: "", type: "fact", scope: "global", tags: [], pinned: false }

/** What new notes say until somebody writes in them. */
export const PLACEHOLDERS = { untitled: "Empty note - hit Edit and write it down.", named: "New note." } as const

export const isPlaceholder = (content: string): boolean => Object.values<string>(PLACEHOLDERS).includes(content)

export function noteForm(note: FullNote): NoteForm {
  const { name, content, type, scope, scopeName, tags, pinned, artifactId, sourceChatId } = note
  return {
    ...{ name, content, type, scope, tags, pinned: pinned === true },
    ...(scopeName !== undefined && { scopeName }),
    ...(artifactId !== undefined && { artifactId }),
    ...(sourceChatId !== undefined && { sourceChatId }),
  }
}

/** The note as its form knows it, for as long as its file is away. */
export function noteWithoutFile({ pinned, ...form }: NoteForm): FullNote {
  const now = Date.now()
  return {
    ...form,
    ...(pinned && { pinned }),
    created: now,
    updated: now,
    links: [],
    backlinks: [],
    excerpt: "",
    bytes: 0,
  }
}

export const NEW_NOTE_KEY: FormKey = "note:"

/** The names of notes are unique within a vault. */
export const noteKey = (name: string, vaultId = ""): FormKey => `note:${vaultId}:${name}`

export function noteOfKey(key: string): { readonly vaultId: string; readonly name: string } | null {
  const [, vaultId, name] = /^note:([^:]*):(.*)$/.exec(key) ?? []
  return vaultId === undefined || name === undefined ? null : { vaultId, name }
}
