import { ExternalLink } from "lucide-react"
import { getBridge } from "../../bridge.ts"
import { useStaysOpen } from "../../library/useStaysOpen.ts"
import { useAppStore } from "../../state/store.ts"
import { MobileHeader, MobileIconButton } from "../kit/index.ts"
import { useMobileNav } from "../mobileNav.ts"
import { docKindLabel } from "./documentLabels.tsx"
import { LibraryPage } from "./LibraryPage.tsx"

/** A document of this computer's Library, to read. */
export function MobileLibraryDocScreen({ docId }: { docId: string }) {
  const { pop } = useMobileNav()
  const entry = useAppStore(({ library }) => library.find(({ id }) => id === docId))
  const { openLibraryDocOutside } = useAppStore.getState()
  useStaysOpen(docId)
  if (!entry) return null
  return (
    <div className="phone-screen">
      <MobileHeader
        title={entry.title}
        sub={docKindLabel(entry.kind)}
        onBack={pop}
        actions={
          getBridge()?.library?.openExternal && (
            <MobileIconButton label="Open in another program" onClick={() => void openLibraryDocOutside(docId)}>
              <ExternalLink className="i i20" />
            </MobileIconButton>
          )
        }
      />
      <LibraryPage entry={entry} />
    </div>
  )
}
