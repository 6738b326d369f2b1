/**
 * What the agent does on this computer beyond its own browser: it uses the programs on the user's screen (screen/) or on
 * machines of its own (machines/), both through the program in helper/; it writes small programs that run by themselves
 * within what the user has approved (autopilot/), and learns a task from the record of how the user did it (record/).
 */
import { isAllowedUrlSync } from "../browser/navigationPolicy.ts"
import { getCredentials } from "../credentials/index.ts"
import type { Host } from "../host.ts"
import { isLoopbackHost } from "../privateAddress.ts"
import { registerAutopilotIpc } from "./autopilot/autopilotIpc.ts"
import { registerDesktopIpc } from "./desktopIpc.ts"
import { AgentVMs } from "./machines/agentVMs.ts"
import { createIndicator } from "./screen/indicator.ts"
import { createUserScreen } from "./screen/userScreen.ts"

export function register(host: Host) {
  const screen = createUserScreen()
  const secrets = () => getCredentials().secretsVault
  const autopilotRuntime = registerAutopilotIpc(host, screen, () => agentVMs)
  const { agentDesktop, audit } = autopilotRuntime
  const desktopIndicator = createIndicator(screen)
  // What the agent's browser may; in a test run, whose programs would call their makers, this computer alone.
  const mayReach = (url: string) =>
    isAllowedUrlSync(url) && (!host.launch.harness || isLoopbackHost(new URL(url).hostname))
  const agentVMs: AgentVMs = new AgentVMs(() => host.dataFile("agent-vms"), audit.write, mayReach)
  registerDesktopIpc(host, { screen, indicator: desktopIndicator, agentDesktop, agentVMs, secrets })

  // Nobody waits for the sweep, and the next start tries again.
  host.onDrawn(() => agentVMs.status().then(() => agentVMs.sweep().catch(() => {})))
  host.onQuit(screen.stop)
  host.onQuit(() => desktopIndicator.destroy())
  host.onQuit(agentDesktop.stop)
  host.onQuit(() => agentVMs.stopAll())
  return autopilotRuntime
}
