import { useCallback, useEffect, useState } from "react"
import { messageOf } from "../../../common/failure.ts"
import type { VideoProgress, VideoProjectInfo, VideoToolchainStatus } from "../../../common/records/library.ts"
import { getBridge } from "../../bridge.ts"
import { quietly } from "../../state/quietly.ts"

export interface VideoWork {
  readonly tool: VideoToolchainStatus | null
  readonly project: VideoProjectInfo | null
  /** What was started here and still runs. */
  readonly busy: "install" | "render" | null
  readonly progress: VideoProgress | null
  readonly error: string
  requestRemotionInstall(): void
  requestVideoRender(): void
  dismissError(): void
}

/** Installing the video tools and rendering a document's film, with what is known of both. */
export function useVideoWork(docId: string, onRendered: () => void): VideoWork {
  const [tool, setTool] = useState<VideoToolchainStatus | null>(null)
  const [project, setProject] = useState<VideoProjectInfo | null>(null)
  const [busy, setBusy] = useState<VideoWork["busy"]>(null)
  const [progress, setProgress] = useState<VideoProgress | null>(null)
  const [error, setError] = useState("")

  const loadVideoState = useCallback(async () => {
    const video = getBridge()?.video
    const [status, info] = await Promise.all([quietly(video?.status?.()), quietly(video?.project?.(docId))])
    if (status) setTool(status)
    if (info) setProject(info)
  }, [docId])
  useEffect(() => void loadVideoState(), [loadVideoState])

  useEffect(
    () =>
      getBridge()?.onVideoProgress?.((news) => {
        const isOther = news.scope === "render" && news.docId !== undefined && news.docId !== docId
        if (!isOther) setProgress(news)
      }),
    [docId],
  )

  /** `act` answers what the user has to read. */
  async function run(kind: "install" | "render", act: () => Promise<string>): Promise<void> {
    if (busy) return
    setBusy(kind)
    setError("")
    setProgress(null)
    try {
      setError(await act())
      await loadVideoState()
    } catch (failure) {
      setError(messageOf(failure))
    }
    setBusy(null)
    setProgress(null)
  }

  return {
    tool,
    project,
    busy,
    progress,
    error,
    requestRemotionInstall: () =>
      void run("install", async () => {
        const answer = await getBridge()?.video?.install?.()
        if (answer?.ok) return answer.warning ?? ""
        return answer?.error || "The install did not finish."
      }),
    requestVideoRender: () =>
      void run("render", async () => {
        const answer = await getBridge()?.video?.render?.(docId)
        if (!answer?.ok) return answer?.error || "The render failed."
        onRendered()
        return ""
      }),
    dismissError: () => setError(""),
  }
}
