import { htmlArtifactKey } from "../../../common/documents/artifactKeys.ts"
import { injectPreviewTheme } from "../../../common/documents/previewPages.ts"
import { getBridge, hasAppBridge } from "../../bridge.ts"
import { PageFrame } from "./PageFrame.tsx"
import { useShownArtifact } from "./useShownArtifact.ts"

interface HtmlArtifactFrameProps {
  source: string
  title: string
  /** What the page stores belongs to this name, and is there for its next version. */
  storage: string
}

/** Shows an HTML page that the model wrote. */
export function HtmlArtifactFrame({ source, title, storage }: HtmlArtifactFrameProps) {
  const address = useShownArtifact(
    storage,
    htmlArtifactKey(source),
    (key) => getBridge()?.docHost?.put?.(key, source) ?? Promise.resolve(false),
  )
  if (!hasAppBridge()) return <PageFrame title={title} address={null} page={injectPreviewTheme(source)} />
  if (address === null) return <p className="not-shown">This artifact could not be shown.</p>
  return address && <PageFrame title={title} address={address} />
}
