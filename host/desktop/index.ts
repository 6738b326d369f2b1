/**
 * What the agent does on this computer beyond its own browser: small programs that run by themselves within what the user
 * has approved (autopilot/), and the record of a task that the user shows it once (recorder/).
 */
import type { Host } from "../host.ts"
import { createAutopilot } from "./autopilot/autopilot.ts"

export function register(host: Host): void {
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
