import { useState } from "react"
import { hasAppBridge } from "../../bridge.ts"
import { AppIcon } from "../../kit/icons/AppIcon.tsx"
import { Button, Modal, useEscape } from "../../kit/index.ts"
import type { CliConnector } from "../../models/connectors.ts"
import { type CliSetupState, emptyCliSetup } from "../../state/cliSetup.ts"
import { useAppStore } from "../../state/store.ts"
import { SetupProgressPanel } from "../assistants/SetupProgressPanel.tsx"
import { type ChipTone, StatusChip } from "../assistants/StatusChip.tsx"
import { Entry } from "../Entry.tsx"

/** An app that a command-line tool on this computer works with. */
export function CliConnectorCard({ connector }: { connector: CliConnector }) {
  const { id, name, blurb, guide } = connector
  const setup = useAppStore((state) => state.cliSetup[id]) ?? emptyCliSetup
  const [isGuideOpen, setIsGuideOpen] = useState(false)
  const { connectCli, loginCli } = useAppStore.getState()
  const { installed, phase, lastLog } = setup
  const isReady = installed && setup.signedIn === true
  const isRunning = phase === "connecting"
  const [chip, tone] = statusOf(setup, guide !== undefined)

  const label = guide
    ? isReady
      ? "Setup guide"
      : "Set up"
    : isReady
      ? "Re-connect"
      : installed
        ? "Sign in"
        : "Connect"
  const act = () => {
    if (guide) setIsGuideOpen(true)
    else if (installed) loginCli(id)
    else connectCli(id)
  }
  return (
    <Entry
      icon={<AppIcon id={id} name={name} />}
      name={name}
      mark={<StatusChip tone={tone}>{chip}</StatusChip>}
      detail={installed ? readyLine(setup) : blurb}
      actions={
        !isRunning && (
          <Button
            variant="ghost"
            size="sm"
            disabled={!hasAppBridge()}
            title={hasAppBridge() ? undefined : "Available in the desktop app"}
            onClick={act}
          >
            {label}
          </Button>
        )
      }
    >
      {!guide && (isRunning || phase === "error" || lastLog) && <SetupProgressPanel tool={id} setup={setup} />}
      {guide && <GuideDialog name={name} guide={guide} open={isGuideOpen} onClose={() => setIsGuideOpen(false)} />}
    </Entry>
  )
}

function statusOf({ installed, signedIn, phase }: CliSetupState, isGuided: boolean): readonly [string, ChipTone] {
  if (phase === "connecting") return ["Setting up…", "info"]
  if (!installed) return ["Not installed", "muted"]
  if (signedIn === true) return ["Connected", "success"]
  return [isGuided ? "Sign-in needed" : "Not signed in", "warning"]
}

function readyLine({ signedIn, version }: CliSetupState): string {
  if (signedIn !== true) return "Installed — one quick sign-in and you’re set."
  return version ? `Ready · ${version.split("\n")[0]}` : "Ready to use."
}

interface GuideDialogProps {
  name: string
  guide: NonNullable<CliConnector["guide"]>
  open: boolean
  onClose: () => void
}

function GuideDialog({ name, guide, open, onClose }: GuideDialogProps) {
  const { openSetupUrl, refreshCliSetup } = useAppStore.getState()
  useEscape(open, onClose)
  return (
    <Modal open={open} onClose={onClose} label={`Set up ${name}`}>
      <section className="dialog">
        <h2>Set up {name}</h2>
        <p>A few one-time steps — then press Re-check.</p>
        <ol className="fix-steps">
          {guide.steps.map((step) => (
            <li key={step}>{step}</li>
          ))}
        </ol>
        <footer>
          <Button variant="ghost" onClick={() => openSetupUrl(guide.address)}>
            Open docs
          </Button>
          <Button
            onClick={() => {
              onClose()
              void refreshCliSetup()
            }}
          >
            Re-check
          </Button>
        </footer>
      </section>
    </Modal>
  )
}
