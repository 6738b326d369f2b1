import { Check, Circle } from "lucide-react"
import { useCallback, useEffect, useState } from "react"
import type { AgentMachineSetup } from "../../../common/records/desktop.ts"
import { getBridge } from "../../bridge.ts"
import { formatGigabytes, formatMegabytesPerSecond } from "../../kit/display/byteRates.ts"
import { Button, cx, Spinner } from "../../kit/index.ts"
import { machinesAreSandboxes, SANDBOX_EXPLANATION } from "../../state/machineKind.ts"
import { quietly } from "../../state/quietly.ts"
import { useAppStore } from "../../state/store.ts"
import type { CardProps } from "./index.ts"

const POLL_MS = 2000

/** Walks through what the agent needs for a computer of its own. */
export function DesktopSetupCard({ chatId, message, index, segment, enabled }: CardProps<"desktopsetup">) {
  const { request, done = false } = segment
  const isOpen = enabled && !done
  const { setup, error, run } = useDesktopSetup(isOpen)
  if (!isOpen) return <p className="told gone">{done ? "The set-up was closed." : "A computer of its own"}</p>
  const vms = getBridge()?.desktop?.vms
  const isSandbox = machinesAreSandboxes()
  const next = setup?.steps?.find((step) => !step.done)
  return (
    <div className="card">
      <h3>A computer of its own</h3>
      {request.why && <p>{request.why}</p>}
      {isSandbox && setup?.supported && <p>{SANDBOX_EXPLANATION}</p>}
      {setup?.steps && (
        <ol className="checks">
          {setup.steps.map((step) => (
            <SetupStep key={step.id} step={step} isNext={step === next} download={setup.download} />
          ))}
        </ol>
      )}
      {setup?.next === "image" && !setup.download?.active && <ImageChoice run={run} />}
      {error && <small className="error">{error}</small>}
      <footer>
        <i className="grow" />
        {setup?.next === "hyperv" && vms?.enable && (
          <Button variant="primary" onClick={() => run(vms.enable?.())}>
            {isSandbox ? "Check again" : "Switch on virtual machines"}
          </Button>
        )}
        <Button
          variant={setup?.ready ? "primary" : "ghost"}
          onClick={() => void useAppStore.getState().finishDesktopSetup(chatId, message.id, index)}
        >
          {setup?.ready ? "Continue" : "Not now"}
        </Button>
      </footer>
    </div>
  )
}

type Run = (action: Promise<{ readonly ok?: boolean; readonly error?: string }> | undefined) => void

function useDesktopSetup(isOpen: boolean) {
  const [setup, setSetup] = useState<AgentMachineSetup>()
  const [error, setError] = useState("")
  const ask = useCallback(async (refresh: boolean) => {
    const answer = await quietly(getBridge()?.desktop?.vms?.setup?.(refresh ? { refresh } : undefined))
    if (answer) setSetup(answer)
  }, [])
  useEffect(() => {
    if (!isOpen) return
    void ask(true)
    const timer = setInterval(() => void ask(false), POLL_MS)
    return () => clearInterval(timer)
  }, [isOpen, ask])
  const run: Run = async (action) => {
    setError("")
    const answer = await quietly(action)
    if (answer?.ok === false) setError(answer.error || "That did not work.")
    await ask(true)
  }
  return { setup, error: error || setup?.download?.error || "", run }
}

interface SetupStepProps {
  step: NonNullable<AgentMachineSetup["steps"]>[number]
  isNext: boolean
  download: AgentMachineSetup["download"]
}

function SetupStep({ step: { id, title, note, done }, isNext, download }: SetupStepProps) {
  const loading = id === "image" && download?.active ? download : undefined
  const speed = loading && formatMegabytesPerSecond(loading.bytesPerSec)
  return (
    <li className={cx({ "now-step": isNext })}>
      {loading ? <Spinner /> : done ? <Check className="i i14" /> : <Circle className="i i14" />}
      <span>
        {title}
        {loading && (
          <i className="progress">
            <i style={{ width: `${(loading.receivedBytes / Math.max(1, loading.totalBytes)) * 100}%` }} />
          </i>
        )}
        {loading ? (
          <small>
            {formatGigabytes(loading.receivedBytes)} of {formatGigabytes(loading.totalBytes)}
            {speed && ` · ${speed}`}
          </small>
        ) : (
          note && <small>{note}</small>
        )}
      </span>
      {loading && (
        <Button variant="subtle" size="sm" onClick={() => void quietly(getBridge()?.desktop?.vms?.cancelDownload?.())}>
          Cancel
        </Button>
      )}
    </li>
  )
}

function ImageChoice({ run }: { run: Run }) {
  const [address, setAddress] = useState("")
  const vms = getBridge()?.desktop?.vms
  const isAddress = /^https:\/\/\S+$/i.test(address.trim())
  return (
    <form
      className="image-choice"
      onSubmit={(event) => {
        event.preventDefault()
        if (isAddress) run(vms?.downloadBase?.(address.trim()))
      }}
    >
      <label className="field small">
        <input
          placeholder="https:// address of a system image"
          aria-label="Address of a system image"
          value={address}
          onChange={(event) => setAddress(event.target.value)}
        />
      </label>
      <Button type="submit" variant="ghost" size="sm" disabled={!isAddress}>
        Download
      </Button>
      <Button variant="ghost" size="sm" onClick={() => run(vms?.pickBase?.())}>
        Choose a file…
      </Button>
    </form>
  )
}
