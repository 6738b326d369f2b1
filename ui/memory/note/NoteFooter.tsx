import { CloudCheck, CloudUpload, MessageSquare, Trash2 } from "lucide-react"
import { useEffect, useState } from "react"
import { dateText } from "../../kit/display/facts.ts"
import { Button, SectionLabel, Spinner } from "../../kit/index.ts"
import { cloudNoteIn, isNewerThanCloud } from "../../state/cloud/noteDocuments.ts"
import { useAppStore } from "../../state/store.ts"
import { NoteArtifactPreview } from "./NoteArtifactPreview.tsx"
import type { FullNote } from "./noteForm.ts"
import { timeAgoWithWeeks } from "./timeAgoWithWeeks.ts"

interface NoteFooterProps {
  note: FullNote
  onDelete: () => void
  onOpenChat?: ((chatId: string) => void) | undefined
  readArtifactHtml?: ((id: string) => Promise<string | null>) | undefined
}

/** Where a note comes from, how old it is, and what can be done with the whole of it. */
export function NoteFooter({ note, onDelete, onOpenChat, readArtifactHtml }: NoteFooterProps) {
  const { artifactId, sourceChatId = "", created, updated } = note
  // Other programs name their sources in the same place.
  const hasChat = useAppStore(({ chats }) => sourceChatId in chats)
  return (
    <section className="note-foot">
      {artifactId && readArtifactHtml && (
        <>
          <SectionLabel>Artifact</SectionLabel>
          <NoteArtifactPreview id={artifactId} read={readArtifactHtml} />
        </>
      )}
      <p>
        Created {dateText(created)} · Updated {timeAgoWithWeeks(updated, Date.now())}
      </p>
      <footer>
        {hasChat && onOpenChat && (
          <Button variant="subtle" size="sm" onClick={() => onOpenChat(sourceChatId)}>
            <MessageSquare className="i i14" /> From chat
          </Button>
        )}
        <CloudButton note={note} />
        <Button variant="danger" size="sm" onClick={onDelete}>
          <Trash2 className="i i14" /> Delete
        </Button>
      </footer>
    </section>
  )
}

function CloudButton({ note: { name, vaultId, content } }: { note: FullNote }) {
  const copy = useAppStore((state) => cloudNoteIn(state.cloudDocs, state.cloudNotes, name, vaultId))
  const isInCloud = copy !== undefined
  const [isNewer, setIsNewer] = useState(false)
  useEffect(() => {
    let isOld = false
    const looked = copy ? isNewerThanCloud(copy, content) : Promise.resolve(false)
    void looked.then((answer) => !isOld && setIsNewer(answer))
    return () => {
      isOld = true
    }
  }, [copy, content])
  const [isUploading, setIsUploading] = useState(false)
  useEffect(() => void useAppStore.getState().loadCloudDocs(), [])
  const upload = () => {
    if (isUploading || !vaultId) return
    setIsUploading(true)
    void useAppStore
      .getState()
      .uploadMemoryNoteToCloud(name, vaultId)
      .finally(() => setIsUploading(false))
  }
  return (
    <Button
      variant="subtle"
      size="sm"
      title={
        isNewer
          ? "The copy in the cloud, which automations use, has an earlier text — click to update"
          : isInCloud
            ? "Saved to cloud — click to update"
            : "Save to cloud (so automations can use it)"
      }
      onClick={upload}
    >
      {isUploading ? (
        <Spinner />
      ) : isInCloud && !isNewer ? (
        <CloudCheck className="i i14 accented" />
      ) : (
        <CloudUpload className="i i14" />
      )}
      {isNewer ? "Newer than in cloud" : isInCloud ? "In cloud" : "Save to cloud"}
    </Button>
  )
}
