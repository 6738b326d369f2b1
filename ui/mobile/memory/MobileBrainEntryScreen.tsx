import { useEffect, useRef, useState } from "react"
import { messageOf } from "../../../common/failure.ts"
import { MarkdownView } from "../../chat/index.ts"
import { useAppStore } from "../../state/store.ts"
import {
  type BrainEntry,
  type BrainKind,
  brainKinds,
  createBrainEntry,
  deleteBrainEntry,
  getBrainEntry,
  updateBrainEntry,
} from "../../tools/brainEntries.ts"
import { LoadingPane, MobileButton, MobileHeader, MobileScreen, useConfirmSheet } from "../kit/index.ts"
import { useMobileNav } from "../mobileNav.ts"
import { KindPill, WritingActions, WritingForm } from "./WritingForm.tsx"

type EntryEdit = Pick<BrainEntry, "title" | "content" | "kind">

const newEntry: EntryEdit = { title: "", content: "", kind: "procedure" }

interface MobileBrainEntryScreenProps {
  /** Null writes a new entry. */
  id: string | null
  /** Null: the account's own brain. */
  orgId: string | null
  /** After every change. */
  onDone: () => void
}

export function MobileBrainEntryScreen({ id, orgId, onDone }: MobileBrainEntryScreenProps) {
  const { pop } = useMobileNav()
  const [entry, setEntry] = useState<BrainEntry | null>(null)
  /** Null while the entry is only read. */
  const [edit, setEdit] = useState<EntryEdit | null>(id ? null : newEntry)
  const { isBusy, change } = useOneChange()
  const [confirmation, openConfirm] = useConfirmSheet()

  useEffect(() => {
    if (id) getBrainEntry(id).then(setEntry, warn)
  }, [id])

  const save = () => {
    const title = edit?.title.trim()
    if (!edit || !title) return
    const { content, kind } = edit
    if (!content.trim()) return warn("A title and content are required.")
    change(async () => {
      if (entry) {
        setEntry(await updateBrainEntry(entry.id, { title, content, kind, revision: entry.revision }))
        setEdit(null)
        onDone()
        return
      }
      const sources = [{ type: "manual", label: "Written on mobile" }]
      await createBrainEntry({ org_id: orgId, kind, title, content, tags: [], sources, status: "active" })
      onDone()
      pop()
    })
  }
  const accept = ({ id: draftId, revision }: BrainEntry) =>
    change(async () => {
      setEntry(await updateBrainEntry(draftId, { revision, status: "active", verify: true }))
      onDone()
    })
  const askToDelete = ({ id: entryId, title }: BrainEntry) =>
    openConfirm({
      title: `Delete “${title}”?`,
      body: "The entry leaves the brain and agents stop consulting it. This can’t be undone.",
      confirmLabel: "Delete",
      danger: true,
      onConfirm: () =>
        change(async () => {
          await deleteBrainEntry(entryId)
          onDone()
          pop()
        }),
    })

  return (
    <MobileScreen
      bar={
        <MobileHeader
          title={id ? (entry?.title ?? "…") : "New entry"}
          sub={entry ? headLine(entry, edit?.kind) : undefined}
          onBack={pop}
          actions={
            (edit || entry) && (
              <WritingActions
                isEditing={edit !== null}
                isSaving={isBusy}
                onSave={save}
                onDelete={() => entry && askToDelete(entry)}
                onEdit={() => setEdit(entry)}
              />
            )
          }
        />
      }
    >
      {edit && <EntryForm edit={edit} isNew={!id} onChange={setEdit} onCancel={() => setEdit(null)} />}
      {!edit && !entry && <LoadingPane />}
      {!edit && entry?.status === "draft" && (
        <section className="phone-held">
          <p>An agent proposed this entry. It isn’t consulted until you confirm it.</p>
          <MobileButton busy={isBusy} onClick={() => accept(entry)}>
            Confirm into the brain
          </MobileButton>
        </section>
      )}
      {!edit && entry && <MarkdownView text={entry.content} />}
      {confirmation}
    </MobileScreen>
  )
}

const warn = (error: unknown) => useAppStore.getState().pushToast({ kind: "warn", text: messageOf(error) })

/** Lets one change at a time reach the server. */
function useOneChange() {
  const isRunning = useRef(false)
  const [isBusy, setIsBusy] = useState(false)
  const change = (run: () => Promise<void>) => {
    if (isRunning.current) return
    isRunning.current = true
    setIsBusy(true)
    run()
      .catch(warn)
      .finally(() => {
        isRunning.current = false
        setIsBusy(false)
      })
  }
  return { isBusy, change }
}

const kindLabel = (kind: BrainKind): string => brainKinds.find(({ key }) => key === kind)?.label ?? kind

function headLine({ status, verified_at, kind }: BrainEntry, editedKind: BrainKind = kind): string {
  const state = status === "draft" ? "Proposed — not yet in the brain" : verified_at ? "Verified" : "Never verified"
  return `${kindLabel(editedKind)} · ${state}`
}

interface EntryFormProps {
  edit: EntryEdit
  isNew: boolean
  onChange: (edit: EntryEdit) => void
  onCancel: () => void
}

function EntryForm({ edit, isNew, onChange, onCancel }: EntryFormProps) {
  return (
    <WritingForm
      isNew={isNew}
      nameLabel="Title"
      name={edit.title}
      onName={(title) => onChange({ ...edit, title })}
      text={edit.content}
      textPlaceholder="Write the knowledge itself — how it’s done, what the policy is, where it lives."
      onText={(content) => onChange({ ...edit, content })}
      onCancel={onCancel}
    >
      <KindPill
        title="Kind of knowledge"
        kinds={brainKinds}
        value={edit.kind}
        onChange={(kind) => onChange({ ...edit, kind })}
      />
    </WritingForm>
  )
}
