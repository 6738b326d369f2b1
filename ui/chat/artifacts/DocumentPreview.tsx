import { useEffect, useRef, useState } from "react"
import { accentRgbTriple, previewHtml } from "../../../common/documents/previewPages.ts"
import { messageOf } from "../../../common/failure.ts"
import { isTextKind } from "../../../common/fileKinds.ts"
import type { ChatArtifact } from "../../../common/records/chat.ts"
import type { LibraryEntry } from "../../../common/records/library.ts"
import { getCollabDoc } from "../../collab/calls.ts"
import { libraryDocUrl, libraryMediaUrl, readLibraryDoc } from "../../engine/libraryDocs.ts"
import { FailedState, LoadingState } from "../../kit/index.ts"
import { useAppStore } from "../../state/store.ts"
import { HtmlArtifactFrame } from "./HtmlArtifactFrame.tsx"
import { PageFrame } from "./PageFrame.tsx"
import type { FrameAnswer } from "./useFrameCalls.ts"

interface DocumentPreviewProps {
  artifact: ChatArtifact
  answer?: FrameAnswer
}

/** A document that an answer has made: from the Library, or from the account's cloud. */
export function DocumentPreview({ artifact, answer }: DocumentPreviewProps) {
  const { docId = "", title } = artifact
  const entry = useAppStore(({ library }) => library.find(({ id }) => id === docId))
  if (!entry) return <CloudDocumentPreview key={docId} artifact={artifact} />
  return <LibraryPreview key={docId} entry={entry} title={title} answer={answer} />
}

interface LibraryPreviewProps extends Pick<DocumentPreviewProps, "answer"> {
  entry: LibraryEntry
  title: string
}

function LibraryPreview({ entry, title, answer }: LibraryPreviewProps) {
  const accent = useAppStore((state) => state.settings.accent)
  const version = useVersion(entry)
  if (entry.kind === "video") {
    const film = libraryMediaUrl(entry.id, version)
    // biome-ignore lint/a11y/useMediaCaption: the films are made here and have no captions
    return film && <video src={film} controls />
  }
  const address = libraryDocUrl(entry.id, { accentRgb: accentRgbTriple(accent), v: version })
  if (!address) return <p className="not-shown">This document opens in the Library.</p>
  return <PageFrame title={title} address={address} waits {...(answer && { answer })} />
}

/** When the document got the text that it has. A file may get a new date with the same words. */
function useVersion({ id, kind, updatedAt = 0 }: LibraryEntry): number {
  const [version, setVersion] = useState(updatedAt)
  const shown = useRef<Promise<string | null>>(null)
  useEffect(() => {
    const before = shown.current
    const now = isTextKind(kind) ? readLibraryDoc(id) : Promise.resolve(null)
    shown.current = now
    if (!before) return
    void Promise.all([before, now]).then(([old, text]) => {
      if (text === null || text !== old) setVersion(updatedAt)
    })
  }, [id, kind, updatedAt])
  return version
}

function CloudDocumentPreview({ artifact: { docId = "", docKind = "html", title } }: { artifact: ChatArtifact }) {
  const [content, setContent] = useState<string>()
  const [error, setError] = useState<string>()
  const [attempt, setAttempt] = useState(0)
  // The list holds the user's own documents, and is loaded anew after an agent has written one of whomever.
  const version = useAppStore(({ cloudDocs }) => cloudDocs.find(({ id }) => id === docId)?.updated_at ?? cloudDocs)
  // biome-ignore lint/correctness/useExhaustiveDependencies: another attempt or version asks again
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
  }, [docId, attempt, version])
  if (error !== undefined) {
    return (
      <FailedState title="The document could not be loaded" onRetry={() => setAttempt(attempt + 1)}>
        {error}
      </FailedState>
    )
  }
  const page = previewHtml(docKind, content, title)
  return page === null ? <LoadingState /> : <HtmlArtifactFrame source={page} title={title} storage={docId} />
}
