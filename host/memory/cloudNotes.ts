import type { CloudNote, CloudNotes } from "../../common/records/memory.ts"
import { readJson, writeJson } from "../files/jsonFile.ts"
import { noteKey } from "./notes/noteRecord.ts"

export type CloudNoteList = ReturnType<typeof createCloudNotes>

/**
 * Which cloud documents are copies of notes here. Two computers may have notes of one name that have nothing in common, and
 * so may two notes that had the name one after the other: a document stays with its note, and not with the name.
 */
export function createCloudNotes(file: string) {
  const all = () => readJson<CloudNotes>(file, {})

  /** Undefined: the document is of no note any more. */
  function change(edit: (note: CloudNote) => CloudNote | undefined): void {
    const before = Object.entries(all())
    const after = before.map(([id, note]) => [id, edit(note)] as const)
    if (after.some(([, note], index) => note !== before[index]![1])) writeJson(file, Object.fromEntries(after))
  }

  const isCalled = (note: CloudNote, vaultId: string, name: string): boolean =>
    note.vaultId === vaultId && note.name !== null && noteKey(note.name) === noteKey(name)

  return {
    all,
    set(documentId: string, note: CloudNote): void {
      writeJson(file, { ...all(), [documentId]: note })
    },
    /** A note was made here, so whichever had the name before is gone. */
    begin: (vaultId: string, name: string) => change((note) => (isCalled(note, vaultId, name) ? undefined : note)),
    /** The cloud hears of it once it can be reached. Null: the note was deleted. */
    rename(vaultId: string, from: string, to: string | null): void {
      if (from === to) return
      change((note) => {
        if (!isCalled(note, vaultId, from)) return to !== null && isCalled(note, vaultId, to) ? undefined : note
        // A name that was different from the cloud's is this computer's own affair.
        const isOwnName = note.cloudName !== undefined && note.cloudName !== note.name
        return to !== null && isOwnName ? { ...note, name: to } : { vaultId, name: to }
      })
    },
    /** Another program has deleted or renamed all others. */
    keepOnly(vaultId: string, names: readonly string[]): void {
      const keys = new Set(names.map(noteKey))
      change((note) =>
        note.vaultId === vaultId && note.name !== null && !keys.has(noteKey(note.name)) ? undefined : note,
      )
    },
    /** The notes of the folder before wait for it to come back, as if their vault were not set up here. */
    moveVault(vaultId: string, from: string, to: string): void {
      const [left, entered] = [`${vaultId} ${from}`, `${vaultId} ${to}`]
      if (from === to) return
      change((note) => {
        if (note.vaultId === vaultId) return { ...note, vaultId: left }
        return note.vaultId === entered ? { ...note, vaultId } : note
      })
    },
  }
}
