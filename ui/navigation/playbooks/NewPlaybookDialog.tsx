import "./playbooks.css"
import { Paperclip, X } from "lucide-react"
import { useRef, useState } from "react"
import { countOf } from "../../../common/countOf.ts"
import type { PlaybookDraft } from "../../../common/records/automation.ts"
import { getBridge } from "../../bridge.ts"
import { formatFileSize } from "../../kit/display/fileSize.ts"
import { Button, IconButton, Modal, NamedIcon, Spinner, TextBox, Toggle, useEscape } from "../../kit/index.ts"
import { quietly } from "../../state/quietly.ts"
import { useAppStore } from "../../state/store.ts"
import { useUnsaved } from "../../state/unsaved/useUnsaved.ts"

/** Writes a new playbook and attaches it to the active chat. */
export function NewPlaybookDialog() {
  const isOpen = useAppStore((state) => state.ui.playbookCreatorOpen)
  const close = () => useAppStore.getState().togglePlaybookCreator(false)
  useEscape(isOpen, close)
  return (
    <Modal open={isOpen} onClose={close} label="New playbook">
      <PlaybookForm onClose={close} />
    </Modal>
  )
}

const PLAYBOOK_ICON_CHOICES = [
  "BookMarked",
  "Scale",
  "FileSearch",
  "Telescope",
  "BarChart3",
  "Sparkles",
  "Gavel",
  "Briefcase",
  "ClipboardList",
  "Workflow",
  "Stamp",
  "FlaskConical",
]

interface AddedFile {
  readonly path: string
  readonly name: string
  readonly size: string
}

const emptyPlaybook = {
  name: "",
  description: "",
  body: "",
  icon: PLAYBOOK_ICON_CHOICES[0]!,
  hasFiles: false,
  files: [] as readonly AddedFile[],
}

/** Only "Cancel" throws away what is written here. */
function PlaybookForm({ onClose }: { onClose: () => void }) {
  const { form, change, discard, save } = useUnsaved("playbook:new", emptyPlaybook)
  const { name, description, body, icon, hasFiles, files } = form
  const [isBusy, setIsBusy] = useState(false)
  const isComplete = Boolean(name.trim() && body.trim())

  const create = async () => {
    if (!isComplete || isBusy) return
    setIsBusy(true)
    const draft = {
      name: name.trim(),
      ...(description.trim() && { description: description.trim() }),
      icon,
      body: body.trim(),
      ...(hasFiles && { files: files.map(({ path }) => path) }),
    }
    const isCreated = await save(async () => ((await submitPlaybook(draft)) ? form : null))
    setIsBusy(false)
    if (isCreated) onClose()
  }
  const cancel = () => {
    discard()
    onClose()
  }
  return (
    <section className="dialog playbook">
      <header>
        <div className="grow">
          <h2>New playbook</h2>
          <p>A reusable procedure you can attach to any chat with its /slash command.</p>
        </div>
        <IconButton title="Close" onClick={onClose}>
          <X className="i" />
        </IconButton>
      </header>
      <div className="playbook-fields">
        <label>
          <b>Name</b>
          <input
            data-autofocus
            className="field"
            maxLength={80}
            placeholder="e.g. Contract Review"
            value={name}
            onChange={({ currentTarget }) => change({ name: currentTarget.value })}
          />
          <small>
            What you see — the pill label and the <code>/slash</code> token.
          </small>
        </label>
        <label>
          <b>Description</b>
          <input
            className="field"
            maxLength={200}
            placeholder="When to use it — e.g. “Review a vendor agreement against our playbook.”"
            value={description}
            onChange={({ currentTarget }) => change({ description: currentTarget.value })}
          />
          <small>A one-line summary of when to reach for it. Shown in the menu and given to the AI as context.</small>
        </label>
        <label>
          <b>Instructions</b>
          <TextBox
            className="field area"
            placeholder={"The steps the AI follows when this playbook is attached. Markdown works.\n\n1. …\n2. …\n3. …"}
            value={body}
            onChange={({ currentTarget }) => change({ body: currentTarget.value })}
          />
          <small>The binding procedure — the AI follows these in order, ahead of its defaults.</small>
        </label>
        <fieldset>
          <legend>Icon</legend>
          <div className="playbook-icons">
            {PLAYBOOK_ICON_CHOICES.map((choice) => (
              <IconButton key={choice} title={choice} active={choice === icon} onClick={() => change({ icon: choice })}>
                <NamedIcon name={choice} />
              </IconButton>
            ))}
          </div>
        </fieldset>
        <PlaybookFiles
          isOn={hasFiles}
          onToggle={(isOn) => change({ hasFiles: isOn })}
          files={files}
          onChange={(next) => change({ files: next })}
        />
      </div>
      <footer>
        <Button variant="ghost" onClick={cancel}>
          Cancel
        </Button>
        <Button disabled={!isComplete || isBusy} onClick={() => void create()}>
          {isBusy && <Spinner />}
          {isBusy ? "Creating…" : "Create playbook"}
        </Button>
      </footer>
    </section>
  )
}

/** Answers whether the playbook was written; otherwise the user has been told why not. */
async function submitPlaybook(input: PlaybookDraft): Promise<boolean> {
  const { createPlaybook, attachPlaybook, pushToast } = useAppStore.getState()
  const made = await createPlaybook(input)
  if (!made.ok) {
    pushToast({ kind: "warn", text: made.error || "Could not create the playbook." })
    return false
  }
  const { chats, activeChatId } = useAppStore.getState()
  if (made.id) attachPlaybook(made.id)
  const place = chats[activeChatId] ? " and attached to this chat" : ""
  pushToast({ kind: "success", text: `Playbook “${input.name}” created${place}.` })
  const missing = (input.files?.length ?? 0) - made.files.length
  if (missing > 0) {
    const text = `${countOf(missing, "file")} could not be added to “${input.name}”: each may have 64 MB, and has to be readable.`
    pushToast({ kind: "warn", text, ttl: 8_000 })
  }
  return true
}

interface PlaybookFilesProps {
  isOn: boolean
  onToggle: (on: boolean) => void
  files: readonly AddedFile[]
  onChange: (files: readonly AddedFile[]) => void
}

function PlaybookFiles({ isOn, onToggle, files, onChange }: PlaybookFilesProps) {
  const pick = getBridge()?.pickAttachments
  const box = useRef<HTMLDivElement>(null)
  const toggle = (on: boolean) => {
    onToggle(on)
    // What it has brought lies at the end of fields that scroll.
    requestAnimationFrame(() => box.current?.scrollIntoView({ block: "nearest" }))
  }
  const add = async () => {
    const picked = (await quietly(pick?.())) ?? []
    const fresh = picked
      .filter(({ path }) => !files.some((known) => known.path === path))
      .map(({ path, name, bytes }) => ({ path, name, size: formatFileSize(bytes) }))
    if (fresh.length > 0) onChange([...files, ...fresh])
  }
  return (
    <div ref={box} className="playbook-files">
      <Toggle
        checked={isOn}
        onChange={toggle}
        label={
          <>
            Add files to playbook
            <small>
              Bundle scripts, templates, or reference docs with the playbook. They are copied into the chat’s working
              folder when the playbook runs, so the AI can read or run them.
            </small>
          </>
        }
      />
      {isOn && (
        <>
          <ul>
            {files.map((file) => (
              <li key={file.path}>
                <span className="cut" title={file.path}>
                  {file.name}
                </span>
                <small>{file.size}</small>
                <IconButton
                  className="small"
                  title="Remove"
                  onClick={() => onChange(files.filter((other) => other !== file))}
                >
                  <X className="i i14" />
                </IconButton>
              </li>
            ))}
          </ul>
          <Button variant="ghost" size="sm" disabled={!pick} onClick={() => void add()}>
            <Paperclip className="i i14" /> Add files
          </Button>
          {!pick && <small>File attaching is available in the desktop app.</small>}
        </>
      )}
    </div>
  )
}
