import { History, Undo2, X } from "lucide-react"
import { useEffect, useRef, useState } from "react"
import type { LibraryEntry, LibraryVersion } from "../../../common/records/library.ts"
import { getBridge } from "../../bridge.ts"
import { PageFrame } from "../../chat/artifacts/PageFrame.tsx"
import { libraryDocUrl } from "../../engine/libraryDocs.ts"
import { dateText } from "../../kit/display/facts.ts"
import { formatFileSize } from "../../kit/display/fileSize.ts"
import { Button, cx, IconButton, Spinner, useCover, useEscape } from "../../kit/index.ts"
import { quietly } from "../../state/quietly.ts"
import { docBackdropClass } from "../documentLook.tsx"

interface LocalVersionHistoryProps {
  doc: LibraryEntry
  onClose: () => void
  onRestored: () => void
  canRestore?: boolean
}

const CURRENT = "current"

/** Earlier contents of a document, to look at and to bring back. */
export function LocalVersionHistory({ doc, onClose, onRestored, canRestore = true }: LocalVersionHistoryProps) {
  const versions = useVersions(doc.id)
  const [selected, setSelected] = useState(CURRENT)
  const [isRestoring, setIsRestoring] = useState(false)
  const isPast = selected !== CURRENT
  const layer = useRef<HTMLElement>(null)
  useCover(layer, true)
  useEscape(true, onClose)

  async function restore(): Promise<void> {
    setIsRestoring(true)
    const answer = await quietly(getBridge()?.library?.restoreVersion?.(doc.id, selected))
    setIsRestoring(false)
    if (answer?.ok) onRestored()
  }

  return (
    <section ref={layer} className="doc-versions" aria-label="Version history">
      <header className="pane-head">
        <History className="i" />
        <h1>Version history</h1>
        <span className="cut grow">{doc.title}</span>
        {canRestore ? (
          <Button size="sm" disabled={!isPast || isRestoring} onClick={() => void restore()}>
            {isRestoring ? <Spinner /> : <Undo2 className="i i14" />} Restore this version
          </Button>
        ) : (
          <span className="doc-note">Read-only — you can browse past versions</span>
        )}
        <IconButton title="Back to the document" onClick={onClose}>
          <X className="i" />
        </IconButton>
      </header>
      <div className={`doc-frame ${docBackdropClass(doc.kind)}`}>
        <PageFrame
          title={`${doc.title} - version preview`}
          address={isPast ? versionAddress(doc.id, selected) : libraryDocUrl(doc.id)}
        />
        {isPast && <p className="doc-hint">Viewing a past version - read-only until restored</p>}
      </div>
      <nav className="version-list" aria-label="Versions">
        <VersionRow
          isSelected={!isPast}
          onSelect={() => setSelected(CURRENT)}
          name="Current version"
          note={formatFileSize(doc.bytes) || "live document"}
        />
        {versions === undefined ? (
          <p>
            <Spinner /> Loading…
          </p>
        ) : versions.length === 0 ? (
          <p>
            No past versions yet. A restore point is captured automatically every time the document changes (AI edits
            included).
          </p>
        ) : (
          versions.map(({ file, ts, bytes }) => (
            <VersionRow
              key={file}
              isSelected={selected === file}
              onSelect={() => setSelected(file)}
              name={timeOf(ts)}
              note={formatFileSize(bytes)}
            />
          ))
        )}
      </nav>
    </section>
  )
}

/** Undefined while they are on their way. */
function useVersions(docId: string): readonly LibraryVersion[] | undefined {
  const [found, setFound] = useState<{ readonly docId: string; readonly versions: readonly LibraryVersion[] }>()
  useEffect(() => {
    let isOld = false
    void quietly(getBridge()?.library?.versions?.(docId)).then((versions) => {
      if (!isOld) setFound({ docId, versions: versions ?? [] })
    })
    return () => {
      isOld = true
    }
  }, [docId])
  return found?.docId === docId ? found.versions : undefined
}

const versionAddress = (docId: string, file: string) => `pmr-doc://version/${encodeURIComponent(docId)}/${file}`

const timeOf = (time: number): string =>
  dateText(time, {
    month: "short",
    day: "numeric",
    hour: "numeric",
    minute: "2-digit",
    second: "2-digit",
  })

interface VersionRowProps {
  isSelected: boolean
  onSelect: () => void
  name: string
  note: string
}

function VersionRow({ isSelected, onSelect, name, note }: VersionRowProps) {
  return (
    <button type="button" className={cx("item", { on: isSelected })} aria-pressed={isSelected} onClick={onSelect}>
      <span>
        {name}
        <small>{note}</small>
      </span>
    </button>
  )
}
