import { Brain, Pin } from "lucide-react"
import { useMemo, useState } from "react"
import { memoryKindInfo, memoryNoteKinds } from "../../../common/notes/noteKinds.ts"
import { foldedName } from "../../../common/notes/noteNames.ts"
import type { MemoryNote } from "../../../common/records/memory.ts"
import { factsLine } from "../../kit/display/facts.ts"
import { NoteMarkdown } from "../../memory/note/NoteMarkdown.tsx"
import { emptyNote, type FullNote, NEW_NOTE_KEY, type NoteForm } from "../../memory/note/noteForm.ts"
import { useNote } from "../../memory/note/useNote.ts"
import { fateInCloud } from "../../state/cloud/noteDocuments.ts"
import { useAppStore } from "../../state/store.ts"
import { useUnsaved } from "../../state/unsaved/useUnsaved.ts"
import { LoadingPane, MobileEmptyState, MobileHeader, MobileScreen, useConfirmSheet } from "../kit/index.ts"
import { useMobileNav } from "../mobileNav.ts"
import { useWritingGuard } from "./useWritingGuard.tsx"
import { KindPill, SaveAction, WritingActions, WritingForm } from "./WritingForm.tsx"

interface MobileNoteScreenProps {
  /** Null writes a new note. */
  name: string | null
  vaultId?: string | undefined
}

export function MobileNoteScreen({ name, vaultId }: MobileNoteScreenProps) {
  return name === null ? <NewNoteScreen /> : <KnownNoteScreen name={name} vaultId={vaultId} />
}

const warn = (text: string) => useAppStore.getState().pushToast({ kind: "warn", text })

function NewNoteScreen() {
  const { pop } = useMobileNav()
  const { form, change, save } = useUnsaved(NEW_NOTE_KEY, emptyNote)
  const [isSaving, setIsSaving] = useState(false)
  const question = useWritingGuard(NEW_NOTE_KEY)

  const saveNew = async () => {
    const name = form.name.trim()
    if (!name || isSaving) return
    setIsSaving(true)
    const isSaved = await save(async () => {
      const saved = await useAppStore.getState().saveMemoryNote({ ...form, name, mustBeNew: true })
      if (!saved.ok) warn(saved.error || "Could not save the note.")
      return saved.ok ? form : null
    })
    setIsSaving(false)
    if (isSaved) pop()
  }
  return (
    <MobileScreen
      bar={
        <MobileHeader
          title="New note"
          onBack={pop}
          actions={<SaveAction isSaving={isSaving} onSave={() => void saveNew()} />}
        />
      }
    >
      <NoteFields form={form} isNew onChange={change} />
      {question}
    </MobileScreen>
  )
}

interface KnownNoteScreenProps {
  name: string
  vaultId: string | undefined
}

function KnownNoteScreen({ name, vaultId }: KnownNoteScreenProps) {
  const { pop } = useMobileNav()
  const { readMemoryNote, saveMemoryNote, deleteMemoryNote } = useAppStore.getState()
  const opened = useNote(name, undefined, {
    vaultId,
    onRead: (known) => readMemoryNote(known, vaultId),
    onSave: (input) => saveMemoryNote({ ...(vaultId && { vaultId }), ...input }),
  })
  const { key, note, form, isEditing, isMissing } = opened
  const [isSaving, setIsSaving] = useState(false)
  const [confirmation, openConfirm] = useConfirmSheet()
  const question = useWritingGuard(key)

  const save = async () => {
    if (!form.name.trim() || isSaving) return
    if (!form.content.trim()) return warn("A note needs a name and some content.")
    setIsSaving(true)
    const saved = await opened.saveNoteFields((typed) => ({ name: typed.name.trim() }))
    setIsSaving(false)
    if (saved.ok) opened.closeEditor()
    else warn(saved.error || "Could not save the note.")
  }
  const askToForget = ({ name: known }: FullNote) =>
    openConfirm({
      title: `Forget “${known}”?`,
      body: `The note is removed from your vault and from every agent’s recall. This can’t be undone.${fateInCloud(useAppStore.getState(), known, vaultId)}`,
      confirmLabel: "Forget it",
      danger: true,
      onConfirm: () => {
        opened.discard()
        void deleteMemoryNote(known, vaultId).then(pop)
      },
    })

  if (isMissing) {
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
          title={note?.name ?? "…"}
          sub={note ? headLine(note) : undefined}
          onBack={pop}
          actions={
            note && (
              <WritingActions
                isEditing={isEditing}
                isSaving={isSaving}
                onSave={() => void save()}
                onDelete={() => askToForget(note)}
                onEdit={opened.openEditor}
              />
            )
          }
        />
      }
    >
      {!note && <LoadingPane />}
      {note && isEditing && <NoteFields form={form} onChange={opened.change} onCancel={opened.discard} />}
      {note && !isEditing && <NoteText note={note} vaultId={vaultId} />}
      {confirmation}
      {question}
    </MobileScreen>
  )
}

function headLine({ type, scope, scopeName, pinned }: MemoryNote): string {
  const place = scope === "global" ? "Global" : scopeName || "Project"
  return factsLine([memoryKindInfo(type).label, place, pinned && "Pinned"])
}

function NoteText({ note: { content, tags }, vaultId }: { note: FullNote; vaultId: string | undefined }) {
  const { push } = useMobileNav()
  const notes = useAppStore((state) => state.memoryNotes)
  const byName = useMemo(() => {
    const ofVault = notes.filter((note) => !vaultId || !note.vaultId || note.vaultId === vaultId)
    return new Map(ofVault.map((note) => [foldedName(note.name), note]))
  }, [notes, vaultId])
  return (
    <>
      <NoteMarkdown
        content={content.trim() ? content : "*This note is empty — tap Edit to write it.*"}
        vaultId={vaultId}
        byName={byName}
        onNavigate={(name) => push(`note:${vaultId ?? ""}:${name}`, <MobileNoteScreen name={name} vaultId={vaultId} />)}
        onMissing={(name) =>
          useAppStore.getState().pushToast({ kind: "info", text: `There is no note “${name}” yet.` })
        }
      />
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

interface NoteFieldsProps {
  form: NoteForm
  isNew?: boolean
  onChange: (fields: Partial<NoteForm>) => void
  onCancel?: () => void
}

function NoteFields({ form, isNew, onChange, onCancel }: NoteFieldsProps) {
  return (
    <WritingForm
      isNew={isNew}
      nameLabel="Name"
      name={form.name}
      namePlaceholder="Name — this is the note’s identity"
      onName={(name) => onChange({ name })}
      text={form.content}
      textPlaceholder="Write it down. [[Links]] to other notes work here."
      onText={(content) => onChange({ content })}
      onCancel={onCancel}
    >
      <KindPill title="Note type" kinds={noteKinds} value={form.type} onChange={(type) => onChange({ type })} />
      <button type="button" aria-pressed={form.pinned} onClick={() => onChange({ pinned: !form.pinned })}>
        <Pin className="i i14" /> {form.pinned ? "Pinned" : "Not pinned"}
      </button>
    </WritingForm>
  )
}

const noteKinds = memoryNoteKinds.map(({ description, ...kind }) => ({ ...kind, hint: description }))
