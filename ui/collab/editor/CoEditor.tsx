import "../collab.css"
import "./coEditor.css"
import { useEffect, useRef, useState } from "react"
import { messageOf } from "../../../common/failure.ts"
import type { CollabDocument } from "../../../common/records/cloudDocuments.ts"
import type { CollabVersion } from "../../../common/records/coediting.ts"
import { cx, FailedState, LoadingState, useCover, useEscape } from "../../kit/index.ts"
import { quietly } from "../../state/quietly.ts"
import { useAppStore } from "../../state/store.ts"
import { saveDocVersion } from "../calls.ts"
import { canEditDoc } from "../cloudRights.ts"
import type { Contributor } from "../session/authorship.ts"
import type { CoEditSession } from "../session/coEditSession.ts"
import { ACCESS_ENDED } from "../session/problems.ts"
import { VersionHistoryPanel } from "../versions/VersionHistoryPanel.tsx"
import { VersionPreview } from "../versions/VersionPreview.tsx"
import { EditorHeader } from "./EditorHeader.tsx"
import { type EditorIdentity, useEditorSession } from "./openCoEditSession.ts"
import { type OpenEditor, openEditor } from "./openEditor.ts"
import { useExchange } from "./useExchange.ts"

interface CoEditorProps {
  doc: CollabDocument
  /** One that stays open when the editor closes. Without it the editor opens its own. */
  session?: CoEditSession
  identity?: EditorIdentity
  /** It lies over the viewer, which says what document it is. */
  embedded?: boolean
  /** With the least header, for editors side by side. */
  dense?: boolean
  initialHistoryOpen?: boolean
  onClose: () => void
}

interface Preview {
  readonly version: CollabVersion
  readonly previous: string | null
}

const NOBODY: readonly Contributor[] = []

/** The source of a shared document, edited by everybody at once. */
export function CoEditor(props: CoEditorProps) {
  const { doc, identity, embedded = false, dense = false, initialHistoryOpen = false, onClose } = props
  const opening = useEditorSession(doc.id, props.session, identity)
  const session = opening.phase === "live" ? opening.session : null
  const host = useRef<HTMLDivElement>(null)
  const editor = useRef<OpenEditor | null>(null)
  const { peers, status, problem } = useExchange(session)
  const [showsAuthors, setShowsAuthors] = useState(false)
  const [contributors, setContributors] = useState(NOBODY)
  const [isHistoryOpen, setIsHistoryOpen] = useState(initialHistoryOpen)
  const [preview, setPreview] = useState<Preview | null>(null)
  const showsCursors = useAppStore((state) => state.settings.showCollabCursors)
  const ownEmail = useAppStore((state) => state.account?.email)
  const [restores, setRestores] = useState(0)
  const canEdit = canEditDoc(doc) && problem !== ACCESS_ENDED

  const hadFocus = useRef(false)
  useEffect(() => {
    if (!session) return
    setShowsAuthors(false)
    const element = host.current!
    const opened = openEditor(element, session, {
      canEdit,
      hasFocus: hadFocus.current,
      onContributors: setContributors,
    })
    editor.current = opened
    return () => {
      // Who may no longer write stays in the text: the next key would press a button.
      hadFocus.current = element.contains(document.activeElement)
      editor.current = null
      opened.close()
    }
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

  async function restore(text: string): Promise<void> {
    if (!session) return
    try {
      await restoreKeeping(session, text)
      setPreview(null)
      setRestores((count) => count + 1)
    } catch (error) {
      useAppStore.getState().pushToast({ kind: "warn", text: `Nothing was restored. ${messageOf(error)}` })
    }
  }

  return (
    <section ref={layer} className={cx("co-editor", { dense })} aria-label={`Editing ${doc.title} together`}>
      <EditorHeader
        heading={embedded ? undefined : { title: doc.title, line: headLine(doc, identity) }}
        isLive={session !== null}
        peers={peers}
        email={identity?.email ?? ownEmail}
        status={status}
        problem={problem}
        showsAuthors={showsAuthors}
        onToggleAuthors={toggleAuthors}
        showsHistory={isHistoryOpen}
        onToggleHistory={toggleHistory}
        onJump={(peer) => editor.current?.jumpToPeerCursor(peer)}
        onClose={onClose}
      />
      <div className="co-editor-body">
        <div className="co-editor-text">
          <div ref={host} className={cx("co-editor-host", !showsCursors && "pmr-no-collab-cursors")} />
          {opening.phase === "loading" && <LoadingState />}
          {opening.phase === "error" && (
            <FailedState title="Couldn’t open the shared document">{opening.error}</FailedState>
          )}
          {showsAuthors && session && <AuthorLegend contributors={contributors} />}
          {preview && (
            <VersionPreview
              key={preview.version.id}
              docId={doc.id}
              version={preview.version}
              previousMarkdown={preview.previous}
              canEdit={canEdit}
              onRestore={(text) => void restore(text)}
              onClose={() => setPreview(null)}
            />
          )}
        </div>
        {isHistoryOpen && (
          <VersionHistoryPanel
            docId={doc.id}
            canEdit={canEdit && session !== null}
            revision={restores}
            snapshot={() => session?.snapshot() ?? { state_b64: "", markdown: "" }}
            selectedId={preview?.version.id ?? null}
            onSelect={(version, previous) => setPreview(version && { version, previous })}
            onClose={toggleHistory}
          />
        )}
      </div>
    </section>
  )
}

function headLine({ my_role, owner }: CollabDocument, identity: EditorIdentity | undefined): string {
  if (identity) return `Editing as ${identity.name} · sandbox peer`
  if (my_role === "owner") return "Shared document · everyone you added edits live"
  return `Shared by ${owner.name || owner.email} · you can ${my_role === "viewer" ? "read" : "edit"}`
}

/** Replaces everybody's text once the history holds it, with whatever arrives while it is being saved. */
async function restoreKeeping(session: CoEditSession, text: string): Promise<void> {
  const keep = (snapshot: ReturnType<CoEditSession["snapshot"]>) =>
    saveDocVersion(session.docId, { label: null, ...snapshot })
  const kept = session.snapshot()
  if (kept.markdown === text) return
  await keep(kept)
  const replaced = session.snapshot()
  session.restore(text)
  // The restore has happened, so a failure here is not its failure.
  if (replaced.markdown !== kept.markdown) await quietly(keep(replaced))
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
