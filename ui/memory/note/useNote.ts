import { useCallback, useEffect, useMemo, useRef, useState } from "react"
import { flushSync } from "react-dom"
import { mergeEdits } from "../../../common/mergeEdits.ts"
import type { HostResult } from "../../../common/records/account.ts"
import type { MemoryNote, MemoryNoteInput } from "../../../common/records/memory.ts"
import type { Unsaved } from "../../../common/records/workspace.ts"
import { useAppStore } from "../../state/store.ts"
import { useUnsaved } from "../../state/unsaved/useUnsaved.ts"
import { emptyNote, type FullNote, type NoteForm, noteForm, noteKey, noteWithoutFile } from "./noteForm.ts"

export type SaveAnswer = HostResult<{ readonly name: string }>

/** A change of a note's fields, worked out from the note as it is stored by then. */
export type NoteChange = (stored: NoteForm) => Partial<Omit<NoteForm, "content">>

/** What reads and writes the notes of the shown vault. */
export interface NoteAccess {
  vaultId: string | undefined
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
 * that they undo neither each other nor another program. While the editor is open, every save takes its text along.
 */
export function useNote(name: string, listed: MemoryNote | undefined, { vaultId, onRead, onSave }: NoteAccess) {
  const [note, setNote] = useState<FullNote | null>(null)
  const key = noteKey(name, vaultId)
  const stored = useMemo(() => (note ? noteForm(note) : emptyNote), [note])
  const { form, isEdited, change, save } = useUnsaved(key, stored)
  const [isMissing, setIsMissing] = useState(false)
  const [error, setError] = useState<string | null>(null)
  const [isOpened, setIsOpened] = useState(isEdited)
  const [reads, setReads] = useState(0)
  const latest = useRef({ key, note, onRead, onSave, save })
  latest.current = { key, note, onRead, onSave, save }
  const storedName = useRef(name)
  const lastSave = useRef<Promise<unknown>>(Promise.resolve())
  const readAgain = useCallback(() => setReads((count) => count + 1), [])
  const isEditing = isEdited || isOpened
  const discard = useCallback(() => {
    setIsOpened(false)
    useAppStore.getState().discardUnsaved(key)
  }, [key])

  // biome-ignore lint/correctness/useExhaustiveDependencies: `reads` asks for another look
  useEffect(() => {
    let isGone = false
    void latest.current.onRead(storedName.current).then((found) => {
      if (isGone) return
      const typed = typedInto(latest.current.key)
      setIsMissing(!found && !typed)
      setNote(found ?? (typed ? noteWithoutFile(typed.from) : null))
      if (!found || found.name.toLowerCase() !== pendingEditNoteName) return
      pendingEditNoteName = null
      setIsOpened(true)
    })
    return () => {
      isGone = true
    }
  }, [name, reads])

  // Other programs change a note without moving its date, so every new listing is a reason to look. What is being written
  // is kept, and joined with what was read.
  const followed = useRef(listed)
  useEffect(() => {
    if (followed.current === listed) return
    followed.current = listed
    readAgain()
  }, [listed, readAgain])

  const saveNow = async (fields: NoteChange, isGoingOn: boolean): Promise<SaveAnswer> => {
    const { note: shown, onRead: read, onSave: write } = latest.current
    if (!shown) return { ok: false, error: "" }
    const onDisk = (await read(storedName.current)) ?? shown
    let answer: SaveAnswer = { ok: false, error: "" }
    await latest.current.save(async () => {
      const before = noteForm(onDisk)
      const typed = typedInto(latest.current.key)
      // A text that was emptied is still being written.
      const isBlank = typed !== undefined && !typed.now.content.trim()
      const edited = typed && !isBlank ? mergeEdits(typed.from, before, typed.now) : before
      const input = { ...edited, ...fields(edited) }
      const renamed = input.name !== before.name && { prevName: before.name }
      answer = await write({ ...input, madeFrom: before.content, ...renamed })
      if (!answer.ok) {
        setError(answer.error || "Save failed")
        return null
      }
      storedName.current = answer.name || input.name
      // A paragraph that was only begun stays in the form: the file knows nothing of blank lines at the end.
      const content = isGoingOn ? input.content.replace(/\n+$/, "") : input.content
      const written = { ...input, content, name: storedName.current }
      // Before the form lets go of the text, which would otherwise show the one from before for a moment.
      flushSync(() => setNote({ ...onDisk, ...written, pinned: written.pinned || undefined }))
      setError(null)
      readAgain()
      return isBlank ? null : written
    })
    return answer.ok ? { ok: true, name: storedName.current } : answer
  }

  return {
    key,
    note,
    form,
    change,
    isMissing,
    error,
    setError,
    isEdited,
    isEditing,
    openEditor: () => setIsOpened(true),
    closeEditor: () => setIsOpened(false),
    discard,
    readAgain,
    /** `isGoingOn`: the text is still being written, as beside a tag that is set. */
    saveNoteFields(fields: NoteChange = () => ({}), isGoingOn = false): Promise<SaveAnswer> {
      const answer = lastSave.current.then(() => saveNow(fields, isGoingOn))
      lastSave.current = answer.catch(() => {})
      return answer
    },
  }
}

const typedInto = (key: string) => useAppStore.getState().unsaved[key] as Unsaved<NoteForm> | undefined
