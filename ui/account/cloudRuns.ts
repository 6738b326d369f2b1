import type { CloudRunStatus } from "../../common/records/automation.ts"
import { callServer } from "./callServer.ts"

export const isRunActive = (status: CloudRunStatus): boolean =>
  status === "queued" || status === "running" || status === "waiting"

export const fetchRunProgress = (runId: string) => callServer("runProgress", runId)

/** The run's next step reads the note. */
export const steerCloudRun = (runId: string, note: string) => callServer("steerRun", runId, note)

export const controlCloudRun = (runId: string, action: "stop" | "pause" | "resume") =>
  callServer("controlRun", runId, action)

/** Answers a run that waits for approval. A rejection without a note ends it; otherwise it goes on, with the note. */
export const decideCloudRun = (runId: string, approve: boolean, note?: string) =>
  callServer("decideRun", runId, approve, note)
