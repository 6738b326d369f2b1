import "../collab.css"
import "./coEditor.css"
import { useEffect, useRef, useState } from "react"
import type { CloudDocument } from "../../../common/records/cloudDocuments.ts"
import type { DocumentVersion } from "../../../common/records/coediting.ts"
import { canEditDoc } from "../../library/cloud/cloudRights.ts"
import { cx, useCover, useEscape } from "../../shell/kit/index.ts"
import { useAppStore } from "../../state/store.ts"
import type { Contributor } from "../session/authorship.ts"
import type { CoEditSession } from "../session/coEditSession.ts"
import { VersionHistoryPanel } from "../versions/VersionHistoryPanel.tsx"
import { VersionPreview } from "../versions/VersionPreview.tsx"
import { EditorHeader } from "./EditorHeader.tsx"
import { type OpenEditor, openEditor } from "./openEditor.ts"
import { useExchange } from "./useExchange.ts"

interface CoEditorProps {
  doc: CloudDocument
  /** Stays open when the editor closes. */
  session: CoEditSession
  initialHistoryOpen: boolean
  onClose: () => void
}

interface Preview {
  readonly version: DocumentVersion
  readonly previous: string | null
}

const NOBODY: readonly Contributor[] = []

/** The source of a shared document, edited by everybody at once. */
export function CoEditor({ doc, session, initialHistoryOpen, onClose }: CoEditorProps) {
  const host = useRef<HTMLDivElement>(null)
  const editor = useRef<OpenEditor | null>(null)
  const { peers, status, problem } = useExchange(session)
  const [showsAuthors, setShowsAuthors] = useState(false)
  const [contributors, setContributors] = useState(NOBODY)
  const [isHistoryOpen, setIsHistoryOpen] = useState(initialHistoryOpen)
  const [preview, setPreview] = useState<Preview | null>(null)
  const showsCursors = useAppStore((state) => state.settings.showCollabCursors !== false)
  const canEdit = canEditDoc(doc)

  useEffect(() => {
    const opened = openEditor(host.current!, session, { canEdit, onContributors: setContributors })
    editor.current = opened
    return () => opened.close()
  }, [session, canEdit])
  const toggleAuthors = () => {
    editor.current?.showAuthors(!showsAuthors)
    setShowsAuthors(!showsAuthors)
  }

  const layer = useRef<HTMLElement>(null)
  useCover(layer, true)
  useEscape(true, () => {
    if (preview) setPreview(null)
    else if (editor.current?.closePanel()) return
    else if (isHistoryOpen) setIsHistoryOpen(false)
    else onClose()
  })
  const toggleHistory = () => {
    setIsHistoryOpen(!isHistoryOpen)
    setPreview(null)
  }

  return (
    <section ref={layer} className="co-editor" aria-label={`Editing ${doc.title} together`}>
      <EditorHeader
        peers={peers}
        status={status}
        problem={problem}
        showsAuthors={showsAuthors}
        onToggleAuthors={toggleAuthors}
        showsHistory={isHistoryOpen}
        onToggleHistory={toggleHistory}
        onJump={(peer) => editor.current?.jumpTo(peer)}
        onClose={onClose}
      />
      <div className="co-editor-body">
        <div className="co-editor-text">
          <div ref={host} className={cx("co-editor-host", !showsCursors && "pmr-no-collab-cursors")} />
          {showsAuthors && <AuthorLegend contributors={contributors} />}
          {preview && (
            <VersionPreview
              key={preview.version.id}
              docId={doc.id}
              version={preview.version}
              previousMarkdown={preview.previous}
              canEdit={canEdit}
              onRestore={(text) => {
                session.restore(text)
                setPreview(null)
              }}
              onClose={() => setPreview(null)}
            />
          )}
        </div>
        {isHistoryOpen && (
          <VersionHistoryPanel
            docId={doc.id}
            canEdit={canEdit}
            snapshot={() => session.snapshot()}
            selectedId={preview?.version.id ?? null}
            onSelect={(version, previous) => setPreview(version && { version, previous })}
            onClose={toggleHistory}
          />
        )}
      </div>
    </section>
  )
}

const MAX_LEGEND = 6

function AuthorLegend({ contributors }: { contributors: readonly Contributor[] }) {
  return (
    <p className="author-legend author-chips">
      {contributors.length === 0 && "No tracked authorship yet — new edits are attributed from here on."}
      {contributors.slice(0, MAX_LEGEND).map(({ author, chars }) => (
        <span key={author.clientID}>
          <i style={{ background: author.color }} /> {author.name} <small>{chars.toLocaleString()}</small>
        </span>
      ))}
    </p>
  )
}
