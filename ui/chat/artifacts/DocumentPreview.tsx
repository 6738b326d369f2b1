import { useEffect, useRef, useState } from "react"
import { accentRgbTriple, previewHtml } from "../../../common/documents/previewPages.ts"
import { messageOf } from "../../../common/failure.ts"
import type { ChatArtifact } from "../../../common/records/chat.ts"
import { getCollabDoc } from "../../collab/calls.ts"
import { libraryDocUrl, libraryMediaUrl } from "../../engine/libraryDocs.ts"
import { FailedState, LoadingState } from "../../kit/index.ts"
import { useAppStore } from "../../state/store.ts"
import { HtmlArtifactFrame } from "./HtmlArtifactFrame.tsx"
import { useFrameInput } from "./useFrameInput.ts"

/** A document that an answer has made: from the Library, or from the account's cloud. */
export function DocumentPreview({ artifact }: { artifact: ChatArtifact }) {
  const { docId = "", title } = artifact
  const entry = useAppStore(({ library }) => library.find(({ id }) => id === docId))
  const accent = useAppStore((state) => state.settings.accent)
  const frame = useRef<HTMLIFrameElement>(null)
  useFrameInput(frame, true)
  if (!entry) return <CloudDocumentPreview key={docId} artifact={artifact} />
  const version = entry.updatedAt ?? 0
  if (entry.kind === "video") {
    const film = libraryMediaUrl(docId, version)
    // biome-ignore lint/a11y/useMediaCaption: the films are made here and have no captions
    return film && <video src={film} controls />
  }
  const address = libraryDocUrl(docId, { accentRgb: accentRgbTriple(accent), v: version })
  if (!address) return <p className="not-shown">This document opens in the Library.</p>
  const rights = "allow-scripts allow-downloads allow-same-origin allow-modals allow-forms"
  return <iframe ref={frame} key={address} title={title} src={address} sandbox={rights} />
}

function CloudDocumentPreview({ artifact: { docId = "", docKind = "html", title } }: { artifact: ChatArtifact }) {
  const [content, setContent] = useState<string>()
  const [error, setError] = useState<string>()
  const [attempt, setAttempt] = useState(0)
  // biome-ignore lint/correctness/useExhaustiveDependencies: another attempt asks again
  useEffect(() => {
    let isGone = false
    setError(undefined)
    getCollabDoc(docId).then(
      (document) => !isGone && setContent(document.content ?? ""),
      (failure) => !isGone && setError(messageOf(failure)),
    )
    return () => {
      isGone = true
    }
  }, [docId, attempt])
  if (error !== undefined) {
    return (
      <FailedState title="The document could not be loaded" onRetry={() => setAttempt(attempt + 1)}>
        {error}
      </FailedState>
    )
  }
  const page = previewHtml(docKind, content, title)
  return page === null ? <LoadingState /> : <HtmlArtifactFrame source={page} title={title} />
}
