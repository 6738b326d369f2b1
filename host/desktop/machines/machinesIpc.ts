import { asText, recordOf } from "../../../common/json.ts"
import type { Host } from "../../host.ts"
import { answering } from "../answering.ts"
import type { AgentDesktop } from "./agentDesktop.ts"
import type { AgentVMs } from "./agentVMs.ts"

export function registerMachines(host: Host, agentVMs: AgentVMs, agentDesktop: AgentDesktop): void {
  /** There is nothing to switch on: the user installs what is missing, and this looks again. */
  const enable = answering(async () => {
    const status = await agentVMs.status(true)
    if (!status.installed) throw new Error(status.reason)
    return status
  })
  const noImage = () => ({ ok: false, error: "Machines use the programs of this computer, and take no image." })

  host.handle(
    "desktop.vms.list",
    answering(() => agentVMs.status()),
  )
  host.handle(
    "desktop.vms.create",
    answering(async (options) => {
      const { id, state, waitingFor } = (await agentVMs.create(asText(recordOf(options).name))).listed
      if (state === "ready") return { ...(await agentVMs.status()), id }
      return { ok: false, state: "settling", id, waiting_for: waitingFor, error: "The machine is still starting." }
    }),
  )
  host.handle(
    "desktop.vms.stop",
    answering(async ({ id }) => {
      await agentVMs.stop(asText(id))
      return agentVMs.status()
    }),
  )
  host.handle("desktop.vms.setup", async ({ refresh }) => ({ ok: true, ...(await agentVMs.setup(refresh === true)) }))
  host.handle("desktop.vms.enable", enable)
  host.handle("desktop.vms.pickBase", noImage)
  host.handle("desktop.vms.importBase", noImage)
  host.handle("desktop.vms.downloadBase", noImage)
  host.handle("desktop.vms.cancelDownload", () => ({ ok: false, error: "No image is being downloaded." }))

  const status = answering(agentDesktop.status)
  const stop = answering(() => agentDesktop.stop().then(agentDesktop.status))
  host.handle("autopilot.desktop.status", status)
  host.handle("autopilot.desktop.enable", enable)
  host.handle("autopilot.desktop.disable", stop)
  host.handle("autopilot.desktop.open", answering(agentDesktop.open))
  host.handle("autopilot.desktop.hide", () => ({ ok: false, error: "The agent's desktop has no window to hide." }))
  host.handle("autopilot.desktop.stop", stop)
  host.handle(
    "autopilot.desktop.restart",
    answering(() => agentDesktop.stop().then(agentDesktop.open)),
  )
  host.handle("autopilot.desktop.signInOptions", () => ({ ok: false, error: "The agent's desktop has no sign-in." }))

  let toldState = "off"
  agentVMs.onChange(async () => {
    const now = await agentDesktop.status()
    if (now.state !== toldState) host.push("autopilot.desktop.onChange", { ok: true, ...now })
    toldState = now.state
  })
}
