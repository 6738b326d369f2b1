import { getBridge } from "../../bridge.ts"
import { cancelRequests, subAgentRegistry } from "./subAgent.ts"

/** Also stops their machines. While the page unloads only what is sent at once still gets out, so nothing waits. */
export function stopAllSubAgents(): void {
  const machines = getBridge()?.desktop?.vms
  for (const agent of subAgentRegistry.values()) {
    agent.state = "stopped"
    cancelRequests(agent)
    for (const id of agent.vms) machines?.stop?.(id).catch(() => {}) // nobody is left to tell
  }
  subAgentRegistry.clear()
}
