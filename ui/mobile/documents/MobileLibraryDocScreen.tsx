import { ExternalLink } from "lucide-react"
import type { LibraryEntry } from "../../../common/records/library.ts"
import { getBridge } from "../../bridge.ts"
import { DocumentPreview } from "../../chat/artifacts/DocumentPreview.tsx"
import { useDocumentAnswer } from "../../library/viewer/useDocumentAnswer.ts"
import { useDocumentConsent } from "../../library/viewer/useDocumentConsent.tsx"
import { useAppStore } from "../../state/store.ts"
import { MobileHeader, MobileIconButton } from "../kit/index.ts"
import { useMobileNav } from "../mobileNav.ts"
import { docKindLabel } from "./documentLabels.tsx"

/** A document of this computer's Library, to read. */
export function MobileLibraryDocScreen({ docId }: { docId: string }) {
  const entry = useAppStore(({ library }) => library.find(({ id }) => id === docId))
  return entry && <LibraryDocument entry={entry} />
}

function LibraryDocument({ entry }: { entry: LibraryEntry }) {
  const { pop } = useMobileNav()
  const openExternal = getBridge()?.library?.openExternal
  const { id: docId, title, kind } = entry
  const [consentDialog, consent] = useDocumentConsent(entry, 0)
  const answer = useDocumentAnswer(docId, consent)
  const artifact = {
    id: docId,
    docId,
    docKind: kind,
    title,
    kind: "doc",
    source: "",
    createdAt: 0,
    version: 1,
  } as const
  return (
    <div className="phone-screen">
      <MobileHeader
        title={title}
        sub={docKindLabel(kind)}
        onBack={pop}
        actions={
          openExternal && (
            <MobileIconButton label="Open in another program" onClick={() => void openExternal(docId)}>
              <ExternalLink className="i i20" />
            </MobileIconButton>
          )
        }
      />
      <div className="phone-document">
        <DocumentPreview artifact={artifact} answer={answer} />
      </div>
      {consentDialog}
    </div>
  )
}
