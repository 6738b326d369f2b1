import type { CloudNote, CloudNotes } from "../../common/records/memory.ts"
import { readJson, writeJson } from "../files/jsonFile.ts"
import { noteKey } from "./notes/noteRecord.ts"

/** Which cloud documents are copies of notes here. Two computers may have notes of one name that have nothing in common. */
export function createCloudNotes(file: string) {
  const all = () => readJson<CloudNotes>(file, {})
  return {
    all,
    set(documentId: string, note: CloudNote | null): void {
      writeJson(file, { ...all(), [documentId]: note ?? undefined })
    },
    /** The cloud hears of it once it can be reached. Null: the note was deleted. */
    rename(vaultId: string, from: string, to: string | null): void {
      const notes = Object.entries(all())
      const isIt = (note: CloudNote) => note.vaultId === vaultId && noteKey(note.name ?? "") === noteKey(from)
      if (from === to || !notes.some(([, note]) => isIt(note))) return
      writeJson(file, Object.fromEntries(notes.map(([id, note]) => [id, isIt(note) ? { vaultId, name: to } : note])))
    },
  }
}
