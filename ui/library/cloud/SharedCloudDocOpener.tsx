import { useState } from "react"
import type { CollabDocument } from "../../../common/records/cloudDocuments.ts"
import { FailedState, LoadingState } from "../../kit/index.ts"
import { useInFront } from "../../state/inFront.ts"
import { DocViewer } from "../viewer/DocViewer.tsx"
import { useSharedCloudDoc } from "./useSharedCloudDoc.ts"

/** Opens a document of the server in the viewer. */
export function SharedCloudDocOpener({ document, onClose }: { document: CollabDocument; onClose: () => void }) {
  useInFront("cloud document", document.title, document.id)
  const [changes, setChanges] = useState(0)
  const { phase, error, localDoc, binding } = useSharedCloudDoc(document, () => setChanges((count) => count + 1))
  if (phase === "error") {
    return (
      <FailedState title="Couldn’t open this shared document" onRetry={onClose} retryLabel="Back to the Library">
        {error || "The document could not be prepared for editing."}
      </FailedState>
    )
  }
  if (!localDoc || !binding) return <LoadingState>Opening “{document.title}”…</LoadingState>
  return <DocViewer key={localDoc.id} doc={localDoc} onClose={onClose} collab={binding} remoteVersion={changes} />
}
