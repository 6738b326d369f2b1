import { useCallback, useEffect, useRef, useState } from "react"
import type { HostResult } from "../../../common/records/account.ts"
import type { MemoryNote, MemoryNoteInput } from "../../../common/records/memory.ts"

export type FullNote = MemoryNote & { readonly content: string }
export type SaveAnswer = HostResult<{ readonly name: string }>

/** What reads and writes the notes of the shown vault. */
export interface NoteAccess {
  onRead: (name: string) => Promise<FullNote | null>
  onSave: (input: MemoryNoteInput) => Promise<SaveAnswer>
}

/** A note that was just made and opens in the editor. It outlives the drawer, because showing it makes a new one. */
let nameToEdit: string | null = null

export function editWhenRead(name: string): void {
  nameToEdit = name.toLowerCase()
}

/**
 * One note as it is read, edited and saved. Saves run one after another, each on top of the one before, so that quick
 * changes do not undo each other. While the editor is open, every save takes the draft along.
 */
export function useNote(name: string, listed: MemoryNote | undefined, { onRead, onSave }: NoteAccess) {
  const [note, setNote] = useState<FullNote | null>(null)
  const [isMissing, setIsMissing] = useState(false)
  const [error, setError] = useState<string | null>(null)
  /** Null while the editor is closed. */
  const [draft, setDraft] = useState<string | null>(null)
  const [reads, setReads] = useState(0)
  const latest = useRef({ note, draft, onRead, onSave })
  latest.current = { note, draft, onRead, onSave }
  const lastSaved = useRef<MemoryNoteInput>(null)
  const saving = useRef({ last: Promise.resolve() as Promise<unknown>, count: 0 })
  const readAgain = useCallback(() => setReads((count) => count + 1), [])

  // biome-ignore lint/correctness/useExhaustiveDependencies: `reads` asks for another look
  useEffect(() => {
    let isGone = false
    void latest.current.onRead(name).then((found) => {
      if (isGone) return
      setIsMissing(!found)
      if (saving.current.count === 0) lastSaved.current = null
      setNote(found)
      if (!found || found.name.toLowerCase() !== nameToEdit) return
      nameToEdit = null
      setDraft(found.content)
    })
    return () => {
      isGone = true
    }
  }, [name, reads])

  // Somebody else has changed it. An open editor keeps what is being written.
  const isOutdated = note !== null && draft === null && (listed?.updated ?? 0) > note.updated
  useEffect(() => {
    if (isOutdated) readAgain()
  }, [isOutdated, readAgain])

  const saveNow = async (patch: Partial<MemoryNoteInput>): Promise<SaveAnswer> => {
    const { note: shown, draft: written, onSave: keep } = latest.current
    if (!shown) return { ok: false, error: "" }
    const base = lastSaved.current ?? inputOf(shown)
    const input = { ...base, ...(written?.trim() && { content: written }), ...patch }
    const saved = await keep(input)
    if (!saved.ok) {
      setError(saved.error || "Save failed")
      return saved
    }
    const { prevName: _, ...stored } = { ...input, name: saved.name || input.name }
    lastSaved.current = stored
    setError(null)
    readAgain()
    return { ok: true, name: stored.name }
  }

  return {
    note,
    isMissing,
    error,
    setError,
    draft,
    setDraft,
    readAgain,
    isDirty: draft !== null && note !== null && draft !== note.content,
    save(patch: Partial<MemoryNoteInput>): Promise<SaveAnswer> {
      const { current } = saving
      current.count += 1
      const answer = current.last
        .then(() => saveNow(patch))
        .finally(() => {
          current.count -= 1
        })
      current.last = answer.catch(() => {})
      return answer
    },
  }
}

function inputOf({ name, content, type, scope, scopeName, tags, pinned, artifactId, sourceChatId }: FullNote) {
  return {
    ...{ name, content, type, scope, tags, pinned: pinned === true },
    ...(scopeName !== undefined && { scopeName }),
    ...(artifactId !== undefined && { artifactId }),
    ...(sourceChatId !== undefined && { sourceChatId }),
  } satisfies MemoryNoteInput
}
