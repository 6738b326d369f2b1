import { useEffect, useRef, useState } from "react"
import { messageOf } from "../../../common/failure.ts"
import { type JsonRecord, listOf, recordOf, textOf } from "../../../common/json.ts"
import { getBridge } from "../../bridge.ts"
import { Button, cx, Spinner } from "../../kit/index.ts"
import { machinesAreSandboxes, SANDBOX_EXPLANATION } from "../../state/machineKind.ts"
import { quietly } from "../../state/quietly.ts"

const REFRESH_MS = 5000

/** The machines that the agent starts for itself. */
export function AssistantDesktopsPanel() {
  const machines = getBridge()?.desktop?.vms
  const [status, setStatus] = useState<JsonRecord | null>(null)
  const [running, setRunning] = useState("")
  const [error, setError] = useState("")
  const [needsSignOut, setNeedsSignOut] = useState(false)

  const refresh = useRef(async () => {
    const answer = await quietly(getBridge()?.desktop?.vms?.list?.())
    if (answer?.ok) setStatus(answer)
  }).current
  useEffect(() => {
    if (!machines) return
    void refresh()
    const timer = setInterval(refresh, REFRESH_MS)
    return () => clearInterval(timer)
  }, [machines, refresh])
  if (!machines) return null

  async function act(name: string, work: () => Promise<JsonRecord | undefined> | undefined): Promise<void> {
    setRunning(name)
    setError("")
    try {
      const answer = recordOf(await work())
      if (!answer.cancelled) {
        if (answer.ok && (answer.signOutNeeded || answer.restartNeeded)) setNeedsSignOut(true)
        if (!answer.ok) setError(textOf(answer.error) || "That did not work.")
      }
      await refresh()
    } catch (failure) {
      setError(messageOf(failure))
    } finally {
      setRunning("")
    }
  }
  const choose = () => void act("image", () => machines.pickBase?.())

  const state = stateOf(status)
  const list = listOf(status?.vms).map(recordOf)
  const hasRoom = roomFor(status, list) >= 1
  const isSandbox = machinesAreSandboxes()
  const explanation = isSandbox ? (state === "off" || state === "ready") && SANDBOX_EXPLANATION : explanations[state]
  return (
    <section className="stack machines">
      <div className="entry-head">
        <div>
          <b>The assistant’s own desktops</b>
          <small>{(isSandbox && textOf(status?.reason)) || statusText(state, status, list)}</small>
        </div>
        {running && <Spinner />}
        {state === "off" && (
          <Button size="sm" disabled={running !== ""} onClick={() => void act("enable", () => machines.enable?.())}>
            {isSandbox ? "Check again" : "Turn on"}
          </Button>
        )}
        {state === "no image" && (
          <Button size="sm" disabled={running !== ""} onClick={choose}>
            Choose an image
          </Button>
        )}
        {state === "ready" && (
          <Button
            size="sm"
            variant="ghost"
            disabled={running !== "" || !hasRoom}
            title={hasRoom ? "Start one now" : "Not enough free memory for another right now"}
            onClick={() => void act("create", () => machines.create?.({ name: "desktop" }))}
          >
            Start one
          </Button>
        )}
      </div>
      {explanation && <small className="faint">{explanation}</small>}
      {needsSignOut && <p>Turned on. Sign out of Windows and back in to finish — a restart works too.</p>}
      {list.map((machine) => {
        const id = textOf(machine.id)
        return (
          <div key={id} className="entry-head">
            <i className={cx("dot", dots[textOf(machine.state)] ?? "warn")} />
            <div>
              <b>{textOf(machine.name)}</b> · {machineText(machine, isSandbox)}
              {machine.state === "settling" && <small>{textOf(listOf(machine.waitingFor)[0])}</small>}
            </div>
            <Button
              size="sm"
              variant="ghost"
              disabled={running !== ""}
              onClick={() => void act(id, () => machines.stop?.(id))}
            >
              Stop
            </Button>
          </div>
        )
      })}
      {error && <p className="error">{error}</p>}
      {state === "ready" && !isSandbox && (
        <Button size="sm" variant="subtle" disabled={running !== ""} onClick={choose}>
          Change the Windows image
        </Button>
      )}
    </section>
  )
}

const dots: Readonly<Record<string, string>> = { ready: "yours", error: "bad" }

type State = "checking" | "no image" | "off" | "ready" | "unsupported"

function stateOf(status: JsonRecord | null): State {
  if (!status) return "checking"
  if (status.supported !== true) return "unsupported"
  if (!status.installed) return "off"
  return status.baseReady ? "ready" : "no image"
}

const explanations: Partial<Record<State, string>> = {
  off: "Each one is a separate Windows machine that starts on its own, with no sign-in to type. It starts empty, and everything in it is deleted when it stops. Sites it needs to sign in to use your saved sign-ins.",
  "no image":
    "A prepared Windows disk image (.vhdx) that the machines are copied from. Each machine you run needs its own Windows licence. The copy is made once; after that a new machine takes a couple of seconds and a few megabytes.",
}

const liveOf = (machines: readonly JsonRecord[]) => machines.filter(({ state }) => state !== "error").length

/** How many more can run now. */
const roomFor = (status: JsonRecord | null, machines: readonly JsonRecord[]) =>
  Math.max(0, (Number(status?.capacity) || 0) - liveOf(machines))

function statusText(state: State, status: JsonRecord | null, machines: readonly JsonRecord[]): string {
  switch (state) {
    case "checking":
      return "Checking…"
    case "unsupported":
      return "Not available on this edition of Windows. It needs Windows Pro, Enterprise or Education."
    case "off":
      return "Off. Turn on Hyper-V to run machines here."
    case "no image":
      return "Almost ready. Choose the Windows image the machines are built from."
    case "ready": {
      const live = liveOf(machines)
      const room = `room for ${roomFor(status, machines)}`
      const memory = `${Number(status?.freeGB) || 0} GB memory free.`
      return live ? `${live} running · ${room} more · ${memory}` : `Ready · ${room} · ${memory}`
    }
  }
}

function machineText({ state, error }: JsonRecord, isSandbox: boolean): string {
  if (state === "ready") return "running"
  if (state === "error") return textOf(error) || "failed"
  return state === "settling" && !isSandbox ? "signing in…" : "starting…"
}
