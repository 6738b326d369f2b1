import { ExternalLink } from "lucide-react"
import { getBridge } from "../../bridge.ts"
import { DocumentPreview } from "../../chat/artifacts/DocumentPreview.tsx"
import { useAppStore } from "../../state/store.ts"
import { MobileHeader, MobileIconButton } from "../kit/index.ts"
import { useMobileNav } from "../mobileNav.ts"
import { docKindLabel } from "./documentLabels.tsx"

/** A document of this computer's Library, to read. */
export function MobileLibraryDocScreen({ docId }: { docId: string }) {
  const { pop } = useMobileNav()
  const entry = useAppStore(({ library }) => library.find(({ id }) => id === docId))
  const openExternal = getBridge()?.library?.openExternal
  if (!entry) return null
  const { title, kind } = entry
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
        <DocumentPreview artifact={artifact} />
      </div>
    </div>
  )
}
