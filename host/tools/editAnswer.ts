import type { DocumentCheck } from "../../common/records/tools.ts"

interface Edited {
  readonly applied: readonly unknown[]
  readonly notes: readonly string[]
  readonly document: Uint8Array
}

/** What a tool answers that has edited a file in its place. `check` is of the file as it was read back. */
export function editAnswer(path: string, edited: Edited, check: DocumentCheck, note: string): string {
  const { applied, document } = edited
  const notes = note ? [...edited.notes, note] : edited.notes
  return JSON.stringify({ ok: true, path, bytes: document.length, applied, ...(notes.length > 0 && { notes }), check })
}
