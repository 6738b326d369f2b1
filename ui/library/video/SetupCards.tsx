import { Clapperboard, Download, Play } from "lucide-react"
import type { VideoToolchainStatus } from "../../../common/records/library.ts"
import { getBridge } from "../../bridge.ts"
import { Button, Notice, Spinner } from "../../kit/index.ts"
import type { VideoWork } from "./useVideoWork.ts"
import { percentText, videoPhaseLabel } from "./videoPhaseLabel.ts"

const UNKNOWN_SHARE = 0.35
const NOT_INSTALLED = "Remotion is not installed on this machine yet"

interface CardProps extends Pick<VideoWork, "progress"> {
  /** What the card's button has started still runs. */
  busy: boolean
}

interface RemotionSetupCardProps extends CardProps {
  tool: VideoToolchainStatus
  onInstall: () => void
}

/** Once on each computer: what renders videos is not part of the application. */
export function RemotionSetupCard({ tool, busy, progress, onInstall }: RemotionSetupCardProps) {
  const hasNpm = tool.npmAvailable
  const percent = percentText(progress)
  return (
    <section className="video-card">
      <i className="tile-icon">
        <Clapperboard className="i" />
      </i>
      <h2>Set up rendering</h2>
      <p>
        Videos are rendered with <strong>Remotion</strong>, which is not part of Pelmora and is not open source. Pelmora
        downloads it from the public npm registry onto this computer, so the licence is between you and Remotion.
      </p>
      <div className="video-licence">
        Free for individuals, non-profits, and companies with up to 3 employees. Larger companies need a paid
        per-developer licence.{" "}
        <button type="button" className="link" onClick={() => void getBridge()?.openExternal?.(tool.licenseUrl)}>
          Read the licence
        </button>
      </div>
      {!hasNpm && (
        <Notice kind="warn">
          Node.js is not installed on this computer. It provides npm, which is how Remotion is fetched. Install it from
          nodejs.org, then come back here.
        </Notice>
      )}
      <Button disabled={busy || !hasNpm} onClick={onInstall}>
        {busy ? <Spinner /> : <Download className="i i14" />}
        {busy ? "Installing…" : "Install Remotion on this computer"}
      </Button>
      {busy && (
        <div className="video-progress">
          <p className="cut">
            {videoPhaseLabel(progress)}
            {percent && ` · ${percent}`}
          </p>
          <span className="progress">
            <i style={{ width: `${(progress?.percent ?? UNKNOWN_SHARE) * 100}%` }} />
          </span>
          <small>A few hundred megabytes, once. It includes the headless browser Remotion draws frames with.</small>
        </div>
      )}
    </section>
  )
}

interface VideoNotRenderedCardProps extends CardProps {
  projectDir: string | undefined
  canRender: boolean
  onRender: () => void
}

export function VideoNotRenderedCard({ projectDir, canRender, busy, progress, onRender }: VideoNotRenderedCardProps) {
  return (
    <section className="video-card">
      <i className="tile-icon">
        <Clapperboard className="i" />
      </i>
      <h2>Not rendered yet</h2>
      <p>
        The project exists but no frames have been drawn. Ask the assistant in the sidebar for the video you want, or
        render what is there now.
      </p>
      {projectDir && (
        <code className="cut" title={projectDir}>
          {projectDir}
        </code>
      )}
      <Button disabled={busy || !canRender} title={canRender ? undefined : NOT_INSTALLED} onClick={onRender}>
        {busy ? <Spinner /> : <Play className="i i14" />}
        {busy ? videoPhaseLabel(progress) : "Render it"}
      </Button>
      {busy && <small>{percentText(progress)}</small>}
    </section>
  )
}
