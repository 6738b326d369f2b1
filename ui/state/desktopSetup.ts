import type { AgentMachineSetup } from "../../common/records/desktop.ts"
import { getBridge } from "../bridge.ts"
import { machinesAreSandboxes } from "./machineKind.ts"

export async function checkDesktopSetup(): Promise<AgentMachineSetup | undefined> {
  try {
    return await getBridge()?.desktop?.vms?.setup?.({ refresh: true })
  } catch {
    return undefined
  }
}

/** What the agent is told after the user closed the set-up card. */
export function desktopSetupFollowUp(setup: AgentMachineSetup | undefined): string {
  if (setup?.ready) {
    return `Set up. ${setup.capacity ?? 0} machine(s) can run right now — start one with agent_desktops (action "create") and carry on with what you were doing. Do not check first.`
  }
  if (setup?.next === "signout") {
    return "Hyper-V is on, but it does not take effect until the user signs out of Windows and back in. Say that in one line and carry on without a machine for now."
  }
  if (setup?.next === "unsupported") {
    const reason = machinesAreSandboxes() ? setup.reason : "This PC cannot run Hyper-V (Windows Home)."
    return `${reason} Machines of your own are not available here at all — carry on without one and do not raise it again.`
  }
  return "The user did not finish setting it up. Carry on without a machine, do the part you can on their own screen, and do not ask again in this chat."
}
