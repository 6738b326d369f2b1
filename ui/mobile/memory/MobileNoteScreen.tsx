import { Brain, Pin } from "lucide-react"
import { useEffect, useState } from "react"
import { memoryKindInfo, memoryNoteKinds } from "../../../common/notes/noteKinds.ts"
import type { MemoryNote, NoteType } from "../../../common/records/memory.ts"
import { MarkdownView } from "../../chat/index.ts"
import { bodyToSave } from "../../memory/note/bodyToSave.ts"
import { useAppStore } from "../../state/store.ts"
import { LoadingPane, MobileEmptyState, MobileHeader, MobileScreen, useConfirmSheet } from "../kit/index.ts"
import { useMobileNav } from "../mobileNav.ts"
import { KindPill, WritingActions, WritingForm } from "./WritingForm.tsx"

type FullNote = MemoryNote & { readonly content: string }

/** The part of a note that is edited here. */
interface NoteEdit {
  readonly name: string
  readonly content: string
  readonly type: NoteType
  readonly pinned: boolean
}

const newNote: NoteEdit = { name: "", content: "", type: "fact", pinned: false }

interface MobileNoteScreenProps {
  /** Null writes a new note. */
  name: string | null
  vaultId?: string | undefined
}

export function MobileNoteScreen({ name, vaultId }: MobileNoteScreenProps) {
  const isNew = name === null
  const { pop } = useMobileNav()
  const [note, setNote] = useState<FullNote | null>(null)
  const [isGone, setIsGone] = useState(false)
  /** Null while the note is only read. */
  const [edit, setEdit] = useState<NoteEdit | null>(isNew ? newNote : null)
  const [isSaving, setIsSaving] = useState(false)
  const [confirmation, openConfirm] = useConfirmSheet()

  useEffect(() => {
    if (name === null) return
    void useAppStore
      .getState()
      .readMemoryNote(name, vaultId)
      .then((found) => (found ? setNote(found) : setIsGone(true)))
  }, [name, vaultId])

  const save = async () => {
    const newName = edit?.name.trim()
    if (!edit || !newName || isSaving) return
    setIsSaving(true)
    const { saveMemoryNote, readMemoryNote, pushToast } = useAppStore.getState()
    const vault = note?.vaultId ?? vaultId
    // The screen reads a note once, and its file may have gone on since.
    const now = note && ((await readMemoryNote(note.name, vault)) ?? note)
    const saved = await saveMemoryNote({
      name: newName,
      content: note && now && edit.content.trim() ? bodyToSave(note.content, now.content, edit.content) : edit.content,
      type: edit.type,
      pinned: edit.pinned,
      scope: now?.scope ?? "global",
      tags: now?.tags ?? [],
      mustBeNew: isNew,
      ...(now?.scopeName ? { scopeName: now.scopeName } : {}),
      ...(vault ? { vaultId: vault } : {}),
      ...(note && note.name !== newName ? { prevName: note.name } : {}),
    })
    setIsSaving(false)
    if (!saved.ok) {
      pushToast({ kind: "warn", text: saved.error || "Could not save the note." })
      return
    }
    if (isNew) {
      pop()
      return
    }
    const stored = await readMemoryNote(saved.name || newName, vault)
    if (stored) setNote(stored)
    setEdit(null)
  }

  const askToForget = ({ name: known, vaultId: vault = vaultId }: FullNote) =>
    openConfirm({
      title: `Forget “${known}”?`,
      body: "The note is removed from your vault and from every agent’s recall. This can’t be undone.",
      confirmLabel: "Forget it",
      danger: true,
      onConfirm: () => void useAppStore.getState().deleteMemoryNote(known, vault).then(pop),
    })

  if (isGone) {
    return (
      <MobileScreen bar={<MobileHeader title="Note" onBack={pop} />}>
        <MobileEmptyState
          icon={<Brain className="i" />}
          title="This note no longer exists"
          body="It may have been renamed or deleted on another device."
        />
      </MobileScreen>
    )
  }
  return (
    <MobileScreen
      bar={
        <MobileHeader
          title={isNew ? "New note" : (note?.name ?? "…")}
          sub={note ? headLine(note) : undefined}
          onBack={pop}
          actions={
            (edit || note) && (
              <WritingActions
                isEditing={edit !== null}
                isSaving={isSaving}
                onSave={() => void save()}
                onDelete={() => note && askToForget(note)}
                onEdit={() => note && setEdit(editOf(note))}
              />
            )
          }
        />
      }
    >
      {edit ? (
        <NoteForm edit={edit} isNew={isNew} onChange={setEdit} onCancel={() => setEdit(null)} />
      ) : note ? (
        <NoteText note={note} />
      ) : (
        <LoadingPane />
      )}
      {confirmation}
    </MobileScreen>
  )
}

const editOf = ({ name, content, type, pinned }: FullNote): NoteEdit => ({
  name,
  content,
  type,
  pinned: pinned === true,
})

function headLine({ type, scope, scopeName, pinned }: MemoryNote): string {
  const place = scope === "global" ? "Global" : scopeName || "Project"
  return [memoryKindInfo(type).label, place, pinned && "Pinned"].filter(Boolean).join(" · ")
}

function NoteText({ note: { content, tags } }: { note: FullNote }) {
  return (
    <>
      <MarkdownView text={content.trim() ? content : "*This note is empty — tap Edit to write it.*"} />
      {tags.length > 0 && (
        <p className="phone-tags">
          {tags.map((tag) => (
            <span key={tag}>#{tag}</span>
          ))}
        </p>
      )}
    </>
  )
}

interface NoteFormProps {
  edit: NoteEdit
  isNew: boolean
  onChange: (edit: NoteEdit) => void
  onCancel: () => void
}

function NoteForm({ edit, isNew, onChange, onCancel }: NoteFormProps) {
  return (
    <WritingForm
      isNew={isNew}
      nameLabel="Name"
      name={edit.name}
      namePlaceholder="Name — this is the note’s identity"
      onName={(name) => onChange({ ...edit, name })}
      text={edit.content}
      textPlaceholder="Write it down. [[Links]] to other notes work here."
      onText={(content) => onChange({ ...edit, content })}
      onCancel={onCancel}
    >
      <KindPill
        title="Note type"
        kinds={noteKinds}
        value={edit.type}
        onChange={(type) => onChange({ ...edit, type })}
      />
      <button type="button" aria-pressed={edit.pinned} onClick={() => onChange({ ...edit, pinned: !edit.pinned })}>
        <Pin className="i i14" /> {edit.pinned ? "Pinned" : "Not pinned"}
      </button>
    </WritingForm>
  )
}

const noteKinds = memoryNoteKinds.map(({ description, ...kind }) => ({ ...kind, hint: description }))
