import { Clapperboard, Download, Play } from "lucide-react"
import { getBridge } from "../../bridge.ts"
import { Button, Notice, Spinner } from "../../shell/kit/index.ts"
import type { VideoWork } from "./useVideoWork.ts"
import { percentText, videoPhaseLabel } from "./videoPhaseLabel.ts"

const UNKNOWN_SHARE = 0.35
const NOT_INSTALLED = "Remotion is not installed on this machine yet"

/** Once on each computer: what renders videos is not part of the application. */
export function RemotionSetupCard({ tool, busy, progress, install }: VideoWork) {
  const isBusy = busy === "install"
  const hasNpm = tool?.npmAvailable === true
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
        <button
          type="button"
          className="link"
          onClick={() => tool && void getBridge()?.openExternal?.(tool.licenseUrl)}
        >
          Read the licence
        </button>
      </div>
      {!hasNpm && (
        <Notice kind="warn">
          Node.js is not installed on this computer. It provides npm, which is how Remotion is fetched. Install it from
          nodejs.org, then come back here.
        </Notice>
      )}
      <Button disabled={isBusy || !hasNpm} onClick={install}>
        {isBusy ? <Spinner /> : <Download className="i i14" />}
        {isBusy ? "Installing…" : "Install Remotion on this computer"}
      </Button>
      {isBusy && (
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

export function VideoNotRenderedCard({ tool, project, busy, progress, render }: VideoWork) {
  const isBusy = busy === "render"
  const canRender = tool?.installed === true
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
      {project && (
        <code className="cut" title={project.dir}>
          {project.dir}
        </code>
      )}
      <Button disabled={isBusy || !canRender} title={canRender ? undefined : NOT_INSTALLED} onClick={render}>
        {isBusy ? <Spinner /> : <Play className="i i14" />}
        {isBusy ? videoPhaseLabel(progress) : "Render it"}
      </Button>
      {isBusy && <small>{percentText(progress)}</small>}
    </section>
  )
}
