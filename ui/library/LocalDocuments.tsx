import { CloudUpload, Download, LibraryBig, SearchX, Trash2, UsersRound } from "lucide-react"
import { memo, useDeferredValue, useEffect, useRef, useState } from "react"
import type { CollabDocument } from "../../common/records/cloudDocuments.ts"
import type { LibraryEntry } from "../../common/records/library.ts"
import { searchFor } from "../../common/searchFor.ts"
import { dateText, factsLine } from "../kit/display/facts.ts"
import { formatFileSize } from "../kit/display/fileSize.ts"
import { Button, EmptyState, Spinner, useBusy } from "../kit/index.ts"
import { cloudCopies } from "../state/cloud/cloudMirrors.ts"
import { useAppStore } from "../state/store.ts"
import { DocCard, DocCardAction } from "./cards/DocCard.tsx"
import { DocThumbnail } from "./cards/DocThumbnail.tsx"
import { useNearView } from "./cards/useNearView.ts"
import { kindLabel } from "./documentLook.tsx"

interface LocalDocumentsProps {
  search: string
  onSearch: (text: string) => void
  onOpen: (docId: string) => void
  onImport: () => void
  /** Puts a copy in the cloud, or brings it up to date, and shows who may open it. */
  onUpload: (docId: string) => void
  uploadingId: string | null
  /** Goes up when the cards are to ask for their pictures again. */
  pictureRound: number
}

/** More of them appear as the reader comes near the end. */
const CARDS_AT_A_TIME = 48

/** The documents of this computer, as cards. */
export function LocalDocuments({ search, onSearch, onOpen, onImport, pictureRound, ...sharing }: LocalDocumentsProps) {
  const library = useAppStore((state) => state.library)
  const mirrorIds = useAppStore((state) => state.ui.mirrorOnlyDocIds)
  const cloudDocs = useAppStore((state) => state.cloudDocs)
  const cloudMirrors = useAppStore((state) => state.ui.cloudMirrors)
  const own = library.filter(({ id }) => !mirrorIds.includes(id))
  // What is typed shows at once, however many documents there are.
  const wanted = useDeferredValue(search.trim())
  const [drawn, setDrawn] = useState(CARDS_AT_A_TIME)
  const isMeant = searchFor(wanted)
  const visibleLibraryDocs = own.filter(({ title }) => isMeant(title))

  if (own.length === 0) {
    return (
      <EmptyState icon={<LibraryBig className="i" />} title="No documents yet">
        <button type="button" className="link" onClick={onImport}>
          Import
        </button>{" "}
        a PDF, Word doc, or Markdown file from your computer, or let the AI save dashboards and documents here
        automatically.
      </EmptyState>
    )
  }
  if (visibleLibraryDocs.length === 0) {
    return (
      <EmptyState
        isResult
        icon={<SearchX className="i" />}
        title={`No documents match “${wanted}”`}
        action={
          <Button variant="ghost" onClick={() => onSearch("")}>
            Clear search
          </Button>
        }
      />
    )
  }
  const cloudMirrorByLocalId = cloudCopies(cloudDocs, cloudMirrors)
  return (
    <div className="doc-grid">
      {visibleLibraryDocs.slice(0, drawn).map((entry) => (
        <LocalCard
          key={entry.id}
          entry={entry}
          cloudCopy={cloudMirrorByLocalId.get(entry.id)}
          onOpen={onOpen}
          pictureRound={pictureRound}
          {...sharing}
        />
      ))}
      {drawn < visibleLibraryDocs.length && <ListEnd key={drawn} onNear={() => setDrawn(drawn + CARDS_AT_A_TIME)} />}
    </div>
  )
}

function ListEnd({ onNear }: { onNear: () => void }) {
  const element = useRef<HTMLSpanElement>(null)
  const isNear = useNearView(element)
  // biome-ignore lint/correctness/useExhaustiveDependencies: once
  useEffect(() => {
    if (isNear) onNear()
  }, [isNear])
  return <span ref={element} />
}

interface LocalCardProps extends Pick<LocalDocumentsProps, "onOpen" | "onUpload" | "uploadingId" | "pictureRound"> {
  entry: LibraryEntry
  cloudCopy: CollabDocument | undefined
}

const LocalCard = memo(function LocalCard({ entry, cloudCopy, onOpen, pictureRound, ...sharing }: LocalCardProps) {
  const { id, kind, title, bytes, createdAt, updatedAt } = entry
  const { exportLibraryDoc, deleteLibraryDoc } = useAppStore.getState()
  const [isExporting, exportDoc] = useBusy(() => exportLibraryDoc(id))
  const facts = [kindLabel(kind), dateText(createdAt), formatFileSize(bytes)]
  const stamp = `${updatedAt ?? createdAt}-${bytes ?? 0}-${pictureRound}`
  return (
    <DocCard
      kind={kind}
      title={title}
      meta={factsLine(facts)}
      thumb={<DocThumbnail localId={id} kind={kind} title={title} stamp={stamp} />}
      onOpen={() => onOpen(id)}
      hoverActions={
        <>
          <DocCardAction title="Export - copy this document to a folder" onClick={exportDoc}>
            {isExporting ? <Spinner /> : <Download className="i i14" />}
          </DocCardAction>
          <DocCardAction title="Delete from Library" danger onClick={() => void deleteLibraryDoc(id)}>
            <Trash2 className="i i14" />
          </DocCardAction>
        </>
      }
      footerRight={kind !== "video" && <CloudControl entry={entry} cloudCopy={cloudCopy} {...sharing} />}
    />
  )
})

/** Who else has the document, and the way to give it to others. */
function CloudControl({
  entry: { id },
  cloudCopy,
  onUpload,
  uploadingId,
}: Omit<LocalCardProps, "onOpen" | "pictureRound">) {
  if (cloudCopy) {
    return (
      <Button variant="subtle" size="sm" title="In the cloud — choose who can open it" onClick={() => onUpload(id)}>
        {uploadingId === id ? <Spinner /> : <UsersRound className="i i14" />} In cloud · Share
      </Button>
    )
  }
  return (
    <Button
      variant="subtle"
      size="sm"
      title="Put a copy in the cloud so you can share it with teammates"
      onClick={() => onUpload(id)}
    >
      {uploadingId === id ? <Spinner /> : <CloudUpload className="i i14" />} Upload & share
    </Button>
  )
}
