import { useCallback, useRef, useState } from "react"
import type { CollabDocument } from "../../../common/records/cloudDocuments.ts"
import { cloudCopies } from "../../state/cloud/cloudMirrors.ts"
import { useAppStore } from "../../state/store.ts"

interface UploadSteps {
  /** Lets the user choose who gets the copy. */
  onShare: (document: CollabDocument) => void
  /** The copy is there, and is shared from the other tab. */
  onUploaded: () => void
}

/**
 * Puts copies of Library documents in the cloud, one at a time. Answers the one that is on its way, and a function that
 * stays the same as long as the steps do: every card holds it.
 */
export function useUpload({ onShare, onUploaded }: UploadSteps) {
  const [uploadingId, setUploadingId] = useState<string | null>(null)
  const isUploading = useRef(false)
  const upload = useCallback(
    (docId: string) => {
      if (isUploading.current) return
      isUploading.current = true
      setUploadingId(docId)
      void uploadDocToCloud(docId, { onShare, onUploaded }).finally(() => {
        isUploading.current = false
        setUploadingId(null)
      })
    },
    [onShare, onUploaded],
  )
  return [uploadingId, upload] as const
}

async function uploadDocToCloud(docId: string, { onShare, onUploaded }: UploadSteps): Promise<void> {
  const { uploadLibraryDocToCloud, pushToast } = useAppStore.getState()
  const answer = await uploadLibraryDocToCloud(docId)
  if (!answer.ok) {
    pushToast({ kind: "warn", text: answer.error || "Upload failed." })
    return
  }
  const { cloudDocs, ui } = useAppStore.getState()
  const copy = cloudCopies(cloudDocs, ui.cloudMirrors).get(docId)
  if (copy) {
    onShare(copy)
    return
  }
  onUploaded()
  pushToast({ kind: "success", text: "Uploaded to the cloud — press Share on its card to choose who gets it." })
}
