import { useRef, useState } from "react"
import { reactArtifactKey } from "../../../common/documents/artifactKeys.ts"
import { getBridge, hasAppBridge } from "../../bridge.ts"
import { LoadingState } from "../../kit/index.ts"
import { PageFrame } from "./PageFrame.tsx"
import { useFrameMessages } from "./useFrameMessages.ts"
import { useShownArtifact } from "./useShownArtifact.ts"

interface ReactArtifactFrameProps {
  /** A module whose default export is the component. */
  code: string
  data?: unknown
  title: string
  /** What the component stores belongs to this name, and is there for its next version. */
  storage: string
}

const REACT_FRAME_PATH = "/react-runtime/frame.html"

/** Runs a component that the model wrote. */
export function ReactArtifactFrame({ code, data, title, storage }: ReactArtifactFrameProps) {
  const frame = useRef<HTMLIFrameElement>(null)
  const [isLoaded, setIsLoaded] = useState(false)
  const key = reactArtifactKey(code, data)
  const address = useShownArtifact(
    storage,
    key,
    (key) => getBridge()?.docHost?.putReact?.(key, code, data) ?? Promise.resolve(false),
  )
  useFrameMessages(frame, (message) => {
    if (message === "pmr-ready") frame.current?.contentWindow?.postMessage({ type: "pmr-react", code, data }, "*")
  })
  const source = hasAppBridge() ? address : `${REACT_FRAME_PATH}?${key}`
  if (source === null) return <p className="not-shown">This artifact could not be shown.</p>
  return (
    <>
      {source && <PageFrame frame={frame} title={title} address={source} onLoad={() => setIsLoaded(true)} />}
      {!isLoaded && <LoadingState />}
    </>
  )
}
