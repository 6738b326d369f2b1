/**
 * What the agent does on this computer beyond its own browser: it uses the programs on the screen (screen/), writes small
 * programs that run by themselves within what the user has approved (autopilot/), and learns a task from the record of how
 * the user did it (recorder/).
 */
import type { Host } from "../host.ts"
import { createAutopilot } from "./autopilot/autopilot.ts"
import { registerScreen } from "./screen/index.ts"

export function register(host: Host): void {
  registerScreen(host)

  const autopilot = createAutopilot(host)
  host.handle("autopilot.add", autopilot.add)
  host.handle("autopilot.answer", autopilot.answer)
  host.handle("autopilot.approve", autopilot.approve)
  host.handle("autopilot.pause", () => autopilot.setPaused(true))
  host.handle("autopilot.remove", autopilot.remove)
  host.handle("autopilot.resume", () => autopilot.setPaused(false))
  host.handle("autopilot.runNow", autopilot.runNow)
  host.handle("autopilot.snapshot", autopilot.snapshot)
  host.onReady(autopilot.start)
  host.onQuit(autopilot.stop)
}
