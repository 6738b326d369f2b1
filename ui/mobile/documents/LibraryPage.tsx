import type { LibraryEntry } from "../../../common/records/library.ts"
import { DocumentPreview } from "../../chat/artifacts/DocumentPreview.tsx"
import { cx } from "../../kit/index.ts"
import { useDocumentAnswer } from "../../library/viewer/useDocumentAnswer.ts"
import { useDocumentConsent } from "../../library/viewer/useDocumentConsent.tsx"

/** A document of this computer as it runs in the Library: with what it remembers, and with its server side. */
export function LibraryPage({ entry }: { entry: LibraryEntry }) {
  const { id, title, kind } = entry
  const [consentDialog, consent] = useDocumentConsent(entry, 0)
  const answer = useDocumentAnswer(id, consent)
  const artifact = { id, docId: id, docKind: kind, title, kind: "doc", source: "", createdAt: 0, version: 1 } as const
  return (
    <div className={cx("phone-document", { dark: kind !== "html" && kind !== "docx" })}>
      <DocumentPreview artifact={artifact} answer={answer} />
      {consentDialog}
    </div>
  )
}
