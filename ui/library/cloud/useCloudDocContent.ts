import { useEffect, useState } from "react"
import { isFileKind } from "../../../common/fileKinds.ts"
import type { CollabDocument } from "../../../common/records/cloudDocuments.ts"
import { getCollabDoc } from "../../collab/calls.ts"

/** The text for the picture of a card; PDF and Word documents have none. It is read again when the document changed. */
export function useCloudDocContent({ id, doc_kind, updated_at }: CollabDocument): string | undefined {
  const [content, setContent] = useState<string>()
  // biome-ignore lint/correctness/useExhaustiveDependencies: the time says that the document has changed
  useEffect(() => {
    if (isFileKind(doc_kind)) return
    let isOld = false
    getCollabDoc(id).then(
      (document) => !isOld && setContent(document.content ?? ""),
      () => !isOld && setContent(""),
    )
    return () => {
      isOld = true
    }
  }, [id, doc_kind, updated_at])
  return content
}
