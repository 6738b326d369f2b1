import { X } from "lucide-react"
import { useState } from "react"
import { formatSpeed } from "../../kit/display/byteRates.ts"
import { Button, cx, IconButton } from "../../kit/index.ts"
import { useUpdaterState } from "../../state/useUpdaterState.ts"
import { CornerCard } from "./CornerCard.tsx"

/** An update that is being downloaded or ready to install. Once dismissed, it returns with the next step. */
export function UpdateToast() {
  const { status, restart } = useUpdaterState()
  const { state, version } = status
  const [dismissedAt, setDismissedAt] = useState<typeof state | null>(null)
  if (dismissedAt !== null && dismissedAt !== state) setDismissedAt(null)

  const isReady = state === "ready"
  const isBusy = state === "downloading" || state === "available"
  const percent = isReady ? 100 : state === "downloading" ? (status.percent ?? 0) : 0
  const speed = formatSpeed(status.bytesPerSecond)
  const dismiss = () => setDismissedAt(state)

  return (
    <CornerCard cardKey={(isReady || isBusy) && dismissedAt !== state ? "update" : null} kind="update">
      <div className="grow">
        <strong>{isReady ? "Update ready to install" : "Downloading update"}</strong>
        {version && <small> v{version}</small>}
        <p>
          {isReady
            ? "Restarts in seconds — no reinstall, your work and sign-in are kept."
            : `Pulling only what changed${speed && ` · ${speed}`}`}
        </p>
        <span className={cx("progress", { done: isReady })}>
          <i style={{ width: `${percent}%` }} />
        </span>
        <small className="ends">
          {isReady ? "Downloaded" : `${percent}%`}
          {isBusy && <em>installs automatically when you next quit</em>}
        </small>
        {isReady && (
          <footer>
            <Button variant="ghost" size="sm" onClick={dismiss}>
              Later
            </Button>
            <Button size="sm" onClick={restart}>
              Restart & update
            </Button>
          </footer>
        )}
      </div>
      <IconButton title="Dismiss" className="small" onClick={dismiss}>
        <X className="i i14" />
      </IconButton>
    </CornerCard>
  )
}
