import { useCallback, useEffect, useMemo, useRef, useState } from "react"
import type { InspectCommand } from "../../../common/documents/inspectMessages.ts"
import { markdownPreviewHtml } from "../../../common/documents/previewPages.ts"
import type { CollabPeer, PointedSection } from "../../collab/session/presence.ts"
import type { CloudDocBinding } from "../cloud/binding.ts"
import { marksOf, RECENT_EDIT_MS, type RecentEdit, stillRecent, withLiveEdits } from "./recentEdits.ts"

/** The text of a shared document flows into its page at most this often. */
const PATCH_THROTTLE_MS = 180
const NO_PEERS: readonly CollabPeer[] = []

interface FrameSync {
  readonly collab: CloudDocBinding | undefined
  readonly kind: string
  readonly title: string
  readonly postInspect: (command: InspectCommand) => void
  readonly showPresence: boolean
}

/** Joins a document's frame to the people who edit the document. */
export function useCollabFrameSync({ collab, kind, title, postInspect, showPresence }: FrameSync) {
  const session = collab?.session ?? null
  const peers = collab?.peers ?? NO_PEERS
  const streams = session !== null && kind === "markdown"
  const sent = useRef<string | null>(null)
  const recent = useRecentEdits(session)

  const patch = useCallback(() => {
    const text = session?.ytext.toString() ?? ""
    if (text === sent.current) return
    sent.current = text
    postInspect({ type: "patch", html: markdownPreviewHtml(text, title) })
  }, [session, title, postInspect])

  useEffect(() => {
    if (!streams || !session) return
    let timer: ReturnType<typeof setTimeout> | undefined
    const patchSoon = () => {
      timer ??= setTimeout(() => {
        timer = undefined
        patch()
      }, PATCH_THROTTLE_MS)
    }
    patchSoon()
    session.doc.on("update", patchSoon)
    return () => {
      session.doc.off("update", patchSoon)
      clearTimeout(timer)
    }
  }, [streams, session, patch])

  const signature = peers.map(signatureOf).join("|")
  // biome-ignore lint/correctness/useExhaustiveDependencies: the signature says what of the peers is shown
  useEffect(() => {
    if (!session) return
    const items = showPresence ? marksOf(peers, recent, session.ytext.toString(), Date.now()) : []
    postInspect({ type: "marks", items })
  }, [session, showPresence, signature, recent, postInspect])

  return useMemo(
    () => ({
      /** The text comes from the session, not from the file. */
      streams,
      onFrameLoad() {
        sent.current = null
        if (streams) patch()
      },
      publishPick: (section: PointedSection | null) => session?.setSection(section),
      publishHover: (section: PointedSection | null) => session?.setHover(section),
    }),
    [streams, patch, session],
  )
}

const signatureOf = ({ clientId, color, section, hover, selection }: CollabPeer): string =>
  [clientId, color, section?.path, hover?.path, selection && `${selection.from}-${selection.to}`].join(":")

function useRecentEdits(session: CloudDocBinding["session"]): readonly RecentEdit[] {
  const [recent, setRecent] = useState<readonly RecentEdit[]>([])

  useEffect(() => {
    if (!session) return
    const before = session.onLiveEdits
    session.onLiveEdits = (edits) => {
      before?.(edits)
      setRecent((list) => withLiveEdits(list, edits, session.ytext.toString(), Date.now()))
    }
    return () => {
      session.onLiveEdits = before
    }
  }, [session])

  useEffect(() => {
    if (recent.length === 0) return
    const oldest = Math.min(...recent.map(({ at }) => at))
    const left = Math.max(250, RECENT_EDIT_MS - (Date.now() - oldest) + 50)
    const timer = setTimeout(() => setRecent((list) => stillRecent(list, Date.now())), left)
    return () => clearTimeout(timer)
  }, [recent])

  return recent
}
