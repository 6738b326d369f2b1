import type { Host } from "../../host.ts"
import { sharedHostOf } from "../../instances/sharedHost.ts"
import { createAgentDesktop } from "../machines/agentDesktop.ts"
import type { AgentVMs } from "../machines/agentVMs.ts"
import type { ScreenDriver } from "../screen/driver.ts"
import { createAutopilot } from "./autopilot.ts"

export function registerAutopilotIpc(host: Host, screen: ScreenDriver, machines: () => AgentVMs) {
  const shared = sharedHostOf(host)
  const autopilot = createAutopilot(shared, screen)
  shared.handle("autopilot.add", autopilot.add)
  shared.handle("autopilot.answer", autopilot.answer)
  shared.handle("autopilot.approve", autopilot.approve)
  shared.handle("autopilot.audit", autopilot.audit.read)
  shared.handle("autopilot.pause", () => autopilot.setPaused(true))
  shared.handle("autopilot.remove", autopilot.remove)
  shared.handle("autopilot.resume", () => autopilot.setPaused(false))
  shared.handle("autopilot.runNow", autopilot.runNow)
  shared.handle("autopilot.snapshot", autopilot.snapshot)
  shared.handle("autopilot.source", autopilot.source)
  shared.handle("autopilot.update", autopilot.update)
  shared.onLead(autopilot.start)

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
