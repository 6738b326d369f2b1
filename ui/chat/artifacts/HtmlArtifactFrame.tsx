import { useRef } from "react"
import { htmlArtifactKey } from "../../../common/documents/artifactKeys.ts"
import { injectPreviewTheme } from "../../../common/documents/previewPages.ts"
import { getBridge, hasAppBridge } from "../../bridge.ts"
import { useFrameInput } from "./useFrameInput.ts"
import { useShownArtifact } from "./useShownArtifact.ts"

/** Shows an HTML page that the model wrote. */
export function HtmlArtifactFrame({ source, title }: { source: string; title: string }) {
  const frame = useRef<HTMLIFrameElement>(null)
  useFrameInput(frame, true)
  const address = useShownArtifact(
    htmlArtifactKey(source),
    (key) => getBridge()?.docHost?.put?.(key, source) ?? Promise.resolve(false),
  )
  if (!hasAppBridge()) {
    // It would share the page's origin, so it never gets one.
    return <iframe title={title} srcDoc={injectPreviewTheme(source)} sandbox="allow-scripts allow-downloads" />
  }
  if (address === null) return <p className="not-shown">This artifact could not be shown.</p>
  if (address === undefined) return null
  // The host serves it under an origin of its own, which is the one that it shares.
  const rights = "allow-scripts allow-downloads allow-same-origin allow-modals allow-forms"
  return <iframe ref={frame} key={address} title={title} src={address} sandbox={rights} />
}
