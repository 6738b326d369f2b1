import type { AgentVMs } from "./agentVMs.ts"

const ID = "agent"

export type AgentDesktop = ReturnType<typeof createAgentDesktop>

/** The one machine that is known by a standing id. */
export function createAgentDesktop(machines: () => AgentVMs) {
  async function status() {
    const { supported, installed, reason } = await machines().status()
    const { state = "off", error } = machines().find(ID)?.listed ?? {}
    return { id: ID, supported, installed, state, ...((error || reason) && { reason: error || reason }) }
  }

  async function open() {
    await machines().create("agent desktop", ID)
    return status()
  }

  async function stop(): Promise<void> {
    if (machines().find(ID)) await machines().stop(ID)
  }

  return { status, open, stop }
}
