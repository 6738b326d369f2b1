import type { Host } from "../../host.ts"
import { createAgentDesktop } from "../machines/agentDesktop.ts"
import type { AgentVMs } from "../machines/agentVMs.ts"
import type { ScreenDriver } from "../screen/driver.ts"
import { createAutopilot } from "./autopilot.ts"

export function registerAutopilotIpc(host: Host, screen: ScreenDriver, machines: () => AgentVMs) {
  const autopilot = createAutopilot(host, screen)
  host.handle("autopilot.add", autopilot.add)
  host.handle("autopilot.answer", autopilot.answer)
  host.handle("autopilot.approve", autopilot.approve)
  host.handle("autopilot.audit", autopilot.audit.read)
  host.handle("autopilot.pause", () => autopilot.setPaused(true))
  host.handle("autopilot.remove", autopilot.remove)
  host.handle("autopilot.resume", () => autopilot.setPaused(false))
  host.handle("autopilot.runNow", autopilot.runNow)
  host.handle("autopilot.snapshot", autopilot.snapshot)
  host.handle("autopilot.source", autopilot.source)
  host.handle("autopilot.update", autopilot.update)
  host.onReady(autopilot.start)
  host.onQuit(autopilot.stop)

  return {
    agentDesktop: createAgentDesktop(machines),
    audit: autopilot.audit,
    /** A recording, not started yet, of what the user does in their programs and in these folders. */
    async createRecording(folders: readonly string[]) {
      const { recordingOf } = await import("../record/recordingOf.ts")
      const recording = recordingOf(folders, host.dataFile("recordings"))
      host.onQuit(() => recording.stop("the application has quit"))
      return recording
    },
  }
}
