import { Check } from "lucide-react"
import { useState } from "react"
import { AppIcon } from "../../kit/icons/AppIcon.tsx"
import { Button, Notice, Spinner } from "../../kit/index.ts"
import type { Connector } from "../../models/connectors.ts"
import { useAppStore } from "../../state/store.ts"
import { StatusChip } from "../assistants/StatusChip.tsx"
import { Entry } from "../Entry.tsx"
import { ConnectorAccountsList } from "./ConnectorAccountsList.tsx"

/** One app of the catalogue: signs in through the browser, then manages the accounts that are linked. */
export function RemoteConnectorCard({ connector }: { connector: Connector }) {
  const { id, name, blurb } = connector
  const isConnected = useAppStore((state) => state.connectorStatus[id] === true)
  const [step, setStep] = useState<"starting" | "waiting" | null>(null)
  const [error, setError] = useState("")
  const { connectConnector, refreshConnectorStatus } = useAppStore.getState()
  // Otherwise it would wait again once the last account is removed.
  if (isConnected && step === "waiting") setStep(null)
  const isWaiting = step === "waiting"

  const connect = async () => {
    setStep("starting")
    setError("")
    const started = await connectConnector(id)
    setStep(started.ok ? "waiting" : null)
    if (!started.ok) setError(started.error || "Could not start sign-in.")
  }

  return (
    <Entry
      icon={<AppIcon id={id} name={name} />}
      name={name}
      mark={<Status isStarting={step === "starting"} isConnected={isConnected} isWaiting={isWaiting} />}
      detail={isConnected ? "Ready to use — @-mention it in any chat." : blurb}
      actions={
        isConnected ? (
          <Check className="i text-ok" aria-hidden="true" />
        ) : isWaiting ? (
          <Button variant="ghost" size="sm" onClick={() => void refreshConnectorStatus()}>
            Re-check
          </Button>
        ) : (
          step === null && (
            <Button variant="ghost" size="sm" aria-label={`Connect ${name}`} onClick={() => void connect()}>
              Connect
            </Button>
          )
        )
      }
    >
      {isWaiting && (
        <p className="icon-line" role="status">
          <Spinner /> Finish the sign-in in your browser, then come back…
        </p>
      )}
      {error && <Notice kind="bad">{error}</Notice>}
      {isConnected && <ConnectorAccountsList connector={connector} />}
    </Entry>
  )
}

interface StatusProps {
  isStarting: boolean
  isConnected: boolean
  isWaiting: boolean
}

function Status({ isStarting, isConnected, isWaiting }: StatusProps) {
  if (isStarting) return <StatusChip tone="info">Connecting…</StatusChip>
  if (isConnected) return <StatusChip tone="success">Connected</StatusChip>
  if (isWaiting) return <StatusChip tone="info">Waiting for sign-in…</StatusChip>
  return <StatusChip tone="muted">Not connected</StatusChip>
}
