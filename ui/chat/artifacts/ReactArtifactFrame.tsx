import { useRef, useState } from "react"
import { reactArtifactKey } from "../../../common/documents/artifactKeys.ts"
import { getBridge, hasAppBridge } from "../../bridge.ts"
import { LoadingState } from "../../kit/index.ts"
import { useFrameInput } from "./useFrameInput.ts"
import { useFrameMessages } from "./useFrameMessages.ts"
import { useShownArtifact } from "./useShownArtifact.ts"

interface ReactArtifactFrameProps {
  /** A module whose default export is the component. */
  code: string
  data?: unknown
  title: string
}

const REACT_FRAME_PATH = "/react-runtime/frame.html"
const FIRST_HEIGHT = 160

/** Runs a component that the model wrote, in a frame that can do nothing but draw it. */
export function ReactArtifactFrame({ code, data, title }: ReactArtifactFrameProps) {
  const frame = useRef<HTMLIFrameElement>(null)
  const [drawnHeight, setDrawnHeight] = useState<number>()
  const key = reactArtifactKey(code, data)
  const address = useShownArtifact(
    key,
    (key) => getBridge()?.docHost?.putReact?.(key, code, data) ?? Promise.resolve(false),
  )
  useFrameInput(frame, true)
  useFrameMessages(frame, (message) => {
    if (message === "pmr-ready") frame.current?.contentWindow?.postMessage({ type: "pmr-react", code, data }, "*")
    else setDrawnHeight((before) => artifactHeight(message) ?? before)
  })
  const source = hasAppBridge() ? address : REACT_FRAME_PATH
  if (source === null) return <p className="not-shown">This artifact could not be shown.</p>
  const style = { height: drawnHeight ?? FIRST_HEIGHT }
  return (
    <>
      {source === undefined ? (
        <div style={style} />
      ) : (
        // Scripts and nothing else: it has an origin of its own, and no way to the page or the network.
        <iframe ref={frame} key={key} title={title} src={source} sandbox="allow-scripts" style={style} />
      )}
      {drawnHeight === undefined && <LoadingState />}
    </>
  )
}

/** What a frame says about the height of its content, in pixels. Undefined for any other message. */
function artifactHeight(message: unknown): number | undefined {
  const height = typeof message === "string" && message.startsWith("pmr-h:") ? Number(message.slice(6)) : 0
  return height > 0 ? Math.min(Math.max(Math.ceil(height), 48), 12_000) : undefined
}
