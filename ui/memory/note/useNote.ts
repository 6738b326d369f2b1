import { useCallback, useEffect, useRef, useState } from "react"
import type { HostResult } from "../../../common/records/account.ts"
import type { MemoryNote, MemoryNoteInput } from "../../../common/records/memory.ts"
import { bodyToSave } from "./bodyToSave.ts"

export type FullNote = MemoryNote & { readonly content: string }
export type SaveAnswer = HostResult<{ readonly name: string }>

/** A change of a note's fields, worked out from the note as it is stored by then. */
export type NoteChange = (stored: FullNote) => Partial<Omit<MemoryNoteInput, "content">>

/** What reads and writes the notes of the shown vault. */
export interface NoteAccess {
  onRead: (name: string) => Promise<FullNote | null>
  onSave: (input: MemoryNoteInput) => Promise<SaveAnswer>
}

/** A note that was just made and opens in the editor. It outlives the drawer, because showing it makes a new one. */
let pendingEditNoteName: string | null = null

export function editWhenRead(name: string): void {
  pendingEditNoteName = name.toLowerCase()
}

/**
 * One note as it is read, edited and saved. Saves run one after another, each on top of what the file says just then, so
 * that they undo neither each other nor another program. While the editor is open, every save takes the draft along.
 */
export function useNote(name: string, listed: MemoryNote | undefined, { onRead, onSave }: NoteAccess) {
  const [note, setNote] = useState<FullNote | null>(null)
  const [isMissing, setIsMissing] = useState(false)
  const [error, setError] = useState<string | null>(null)
  /** Null while the editor is closed. */
  const [draft, setDraft] = useState<string | null>(null)
  /** The text from which the draft has gone on. */
  const draftFrom = useRef("")
  const [reads, setReads] = useState(0)
  const latest = useRef({ note, draft, onRead, onSave })
  latest.current = { note, draft, onRead, onSave }
  const storedName = useRef(name)
  const lastSave = useRef<Promise<unknown>>(Promise.resolve())
  const readAgain = useCallback(() => setReads((count) => count + 1), [])

  // biome-ignore lint/correctness/useExhaustiveDependencies: `reads` asks for another look
  useEffect(() => {
    let isGone = false
    void latest.current.onRead(name).then((found) => {
      if (isGone) return
      setIsMissing(!found)
      setNote(found)
      if (!found || found.name.toLowerCase() !== pendingEditNoteName) return
      pendingEditNoteName = null
      draftFrom.current = found.content
      setDraft(found.content)
    })
    return () => {
      isGone = true
    }
  }, [name, reads])

  // Other programs change a note without moving its date, so every new listing is a reason to look. An open editor keeps
  // what is being written.
  const followed = useRef(listed)
  useEffect(() => {
    if (draft !== null || followed.current === listed) return
    followed.current = listed
    readAgain()
  }, [listed, draft, readAgain])

  const saveNow = async (change: NoteChange): Promise<SaveAnswer> => {
    const shown = latest.current.note
    if (!shown) return { ok: false, error: "" }
    const stored = (await latest.current.onRead(storedName.current)) ?? shown
    const written = latest.current.draft?.trim() ? latest.current.draft : null
    const content = written === null ? stored.content : bodyToSave(draftFrom.current, stored.content, written)
    const input = { ...inputOf(stored), content, ...change(stored) }
    const saved = await latest.current.onSave(input)
    if (!saved.ok) {
      setError(saved.error || "Save failed")
      return saved
    }
    storedName.current = saved.name || input.name
    if (written !== null) draftFrom.current = written
    setError(null)
    readAgain()
    return { ok: true, name: storedName.current }
  }

  return {
    note,
    isMissing,
    error,
    setError,
    draft,
    setDraft,
    beginDraft(content: string): void {
      draftFrom.current = content
      setDraft(content)
    },
    readAgain,
    isDirty: draft !== null && draft !== draftFrom.current,
    saveNoteFields(change: NoteChange = () => ({})): Promise<SaveAnswer> {
      const answer = lastSave.current.then(() => saveNow(change))
      lastSave.current = answer.catch(() => {})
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
