import { CircleCheck, Download, RefreshCw } from "lucide-react"
import type { ReactNode } from "react"
import type { UpdaterState } from "../../../common/records/reports.ts"
import { formatSpeed } from "../../kit/display/byteRates.ts"
import { Button, Spinner, TitledBlock } from "../../kit/index.ts"
import { useUpdaterState } from "../../state/useUpdaterState.ts"

const BUSY: readonly UpdaterState["state"][] = ["checking", "downloading", "available"]

/** The version that runs, and what comes after it in a build that updates itself. */
export function UpdatesBlock() {
  const updater = useUpdaterState()
  const updates = updater.status.state !== "dev"
  return (
    <TitledBlock
      title={updates ? "About & updates" : "About"}
      desc={
        updates &&
        "Updates download in the background and install silently — no setup wizard, no reinstall. Only the changed parts are downloaded."
      }
    >
      <UpdatesPanel {...updater} />
    </TitledBlock>
  )
}

function UpdatesPanel({ status, check, restart, available }: ReturnType<typeof useUpdaterState>) {
  if (!available) return <p className="faint">Updates are managed by the desktop app.</p>
  const isBusy = BUSY.includes(status.state)
  return (
    <div className="updates">
      <div>
        <strong>Pelmora</strong> {status.current && <code>v{status.current}</code>}
        {status.state === "dev" ? null : status.state === "ready" ? (
          <Button size="sm" onClick={restart}>
            <RefreshCw className="i i14" /> Restart & update{status.version && ` to v${status.version}`}
          </Button>
        ) : (
          <Button size="sm" variant="ghost" disabled={isBusy} onClick={check}>
            {isBusy ? <Spinner /> : <RefreshCw className="i i14" />} Check for updates
          </Button>
        )}
      </div>
      <UpdateStatusLine status={status} />
    </div>
  )
}

function UpdateStatusLine({ status }: { status: UpdaterState }) {
  const [icon, text] = describe(status)
  return (
    <p className="icon-line" role="status">
      {icon}
      {text}
    </p>
  )
}

function describe({ state, version, percent = 0, bytesPerSecond }: UpdaterState): readonly [ReactNode, string] {
  const named = version ? `v${version} ` : ""
  switch (state) {
    case "checking":
      return [<Spinner key="icon" />, "Checking for updates…"]
    case "available":
    case "downloading": {
      const speed = formatSpeed(bytesPerSecond)
      const done = state === "downloading" ? percent : 0
      return [
        <Download key="icon" className="i i14 text-accent-ink" />,
        `Downloading ${named}— ${done}%${speed && ` · ${speed}`}. Installs silently; no reinstall.`,
      ]
    }
    case "ready":
      return [<CircleCheck key="icon" className="i i14 text-ok" />, `Update ${named}downloaded — restart to apply.`]
    case "not-available":
      return [<CircleCheck key="icon" className="i i14 text-ok" />, "You're on the latest version."]
    case "error":
      return [
        <RefreshCw key="icon" className="i i14" />,
        "Couldn't reach the update server — it'll retry automatically.",
      ]
    case "dev":
      return [null, "Updates are disabled in development builds."]
    default:
      return [null, "Updates download and install automatically in the background."]
  }
}
