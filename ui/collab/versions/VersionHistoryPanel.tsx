import { Bookmark, Check, History, X } from "lucide-react"
import { useCallback, useEffect, useRef, useState } from "react"
import { messageOf } from "../../../common/failure.ts"
import type { CollabVersion, CollabVersionInput } from "../../../common/records/coediting.ts"
import { Button, cx, IconButton, isEnter, Notice, Spinner, useEscape } from "../../kit/index.ts"
import { quietly } from "../../state/quietly.ts"
import { getDocVersion, listDocVersions, saveDocVersion } from "../calls.ts"
import { AvatarStack } from "./AvatarStack.tsx"
import { contributorsText, relativeVersionTime } from "./versionTexts.ts"

interface VersionHistoryPanelProps {
  docId: string
  canEdit: boolean
  /** Goes up when a version was saved from elsewhere in the editor. */
  revision: number
  /** The live document as it would be saved. */
  snapshot: () => Omit<CollabVersionInput, "label">
  /** Null: the live document is shown. */
  selectedId: string | null
  onSelect: (version: CollabVersion | null, previousMarkdown: string | null) => void
  onClose: () => void
}

const MAX_NAME_CHARS = 120

export function VersionHistoryPanel(props: VersionHistoryPanelProps) {
  const { docId, canEdit, snapshot, selectedId, onSelect, onClose } = props
  const { versions, isUnsupported, error, setError, load } = useDocVersions(docId, props.revision)
  const picked = useRef(-1)
  // A version that arrives after the panel has closed would open over the document.
  useEffect(
    () => () => {
      picked.current = -1
    },
    [],
  )

  async function pick(index: number): Promise<void> {
    picked.current = index
    const [version, before] = versions!.slice(index, index + 2)
    const previous = before && (await quietly(getDocVersion(docId, before.id)))
    if (picked.current === index) onSelect(version!, previous?.markdown ?? null)
  }
  function showLive(): void {
    picked.current = -1
    onSelect(null, null)
  }
  async function save(name: string): Promise<boolean> {
    setError("")
    try {
      await saveDocVersion(docId, { label: name.trim() || null, ...snapshot() })
    } catch (failure) {
      setError(messageOf(failure))
      return false
    }
    await load()
    return true
  }
  return (
    <aside className="history-panel" aria-label="Version history">
      <header>
        <History className="i" />
        <h2>Version history</h2>
        <IconButton title="Close history" onClick={onClose}>
          <X className="i" />
        </IconButton>
      </header>
      {canEdit && !isUnsupported && <SaveVersion onSave={save} />}
      {error && <Notice kind="bad">{error}</Notice>}
      <div className="versions">
        <button type="button" className={cx("item", { on: selectedId === null })} onClick={showLive}>
          <i className="dot ok" />
          <span>Current version</span>
          <small>live</small>
        </button>
        {versions === null ? (
          <p>
            <Spinner /> Loading…
          </p>
        ) : isUnsupported ? (
          <p>
            This workspace’s server doesn’t keep version history yet. Co-editing still works — history appears once the
            backend is updated.
          </p>
        ) : versions.length === 0 ? (
          <p>No versions yet. One is saved automatically as people edit, or name one now to mark where you are.</p>
        ) : (
          versions.map((version, index) => (
            <VersionRow
              key={version.id}
              version={version}
              isSelected={version.id === selectedId}
              onSelect={() => void pick(index)}
            />
          ))
        )}
      </div>
    </aside>
  )
}

function VersionRow({
  version,
  isSelected,
  onSelect,
}: {
  version: CollabVersion
  isSelected: boolean
  onSelect: () => void
}) {
  const { label, created_at, contributors, named, chars } = version
  const age = relativeVersionTime(created_at)
  return (
    <button type="button" className={cx("item version", { on: isSelected })} onClick={onSelect}>
      <span>
        <b className={cx("cut", { named })}>{label || age}</b>
        <small>
          {named && label && `${age} · `}
          {contributorsText(version)}
        </small>
      </span>
      <span>
        <AvatarStack people={contributors} size={18} />
        <small>{chars.toLocaleString()} chars</small>
      </span>
    </button>
  )
}

function SaveVersion({ onSave }: { onSave: (name: string) => Promise<boolean> }) {
  const [name, setName] = useState<string | null>(null)
  const [isSaving, setIsSaving] = useState(false)
  useEscape(name !== null, () => setName(null))
  const save = async () => {
    if (isSaving) return
    setIsSaving(true)
    const isSaved = await onSave(name ?? "")
    setIsSaving(false)
    if (isSaved) setName(null)
  }
  if (name === null) {
    return (
      <Button variant="ghost" onClick={() => setName("")}>
        <Bookmark className="i i14" /> Save a named version
      </Button>
    )
  }
  return (
    <label className="field small">
      <input
        // biome-ignore lint/a11y/noAutofocus: it takes the place of the button that was pressed
        autoFocus
        aria-label="Name of this version"
        placeholder="Name this version…"
        maxLength={MAX_NAME_CHARS}
        value={name}
        onChange={({ currentTarget }) => setName(currentTarget.value)}
        onKeyDown={(event) => isEnter(event) && void save()}
      />
      <IconButton title="Save" className="small" disabled={isSaving} onClick={() => void save()}>
        {isSaving ? <Spinner /> : <Check className="i i14" />}
      </IconButton>
    </label>
  )
}

function useDocVersions(docId: string, revision: number) {
  /** Null while they are on their way. */
  const [versions, setVersions] = useState<readonly CollabVersion[] | null>(null)
  const [isUnsupported, setIsUnsupported] = useState(false)
  const [error, setError] = useState("")
  const load = useCallback(async () => {
    try {
      const list = await listDocVersions(docId)
      setIsUnsupported(list === null)
      setVersions(list ?? [])
    } catch (failure) {
      setError(messageOf(failure))
      setVersions([])
    }
  }, [docId])
  // biome-ignore lint/correctness/useExhaustiveDependencies: `revision` asks for another look
  useEffect(() => {
    setVersions(null)
    setError("")
    void load()
  }, [load, revision])
  return { versions, isUnsupported, error, setError, load }
}
