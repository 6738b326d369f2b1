import type { WorkflowRun } from "../../../common/records/automation.ts"
import { callServer } from "../../account/callServer.ts"
import { quietly } from "../../state/quietly.ts"
import { listAutomations } from "../../state/workflowSchedules.ts"
import { routinesLinkedToWorkflow } from "./cloudRoutine.ts"

export interface WorkflowRuns {
  readonly routineIds: readonly string[]
  readonly runs: readonly WorkflowRun[]
}

export async function routineRuns(routineId: string, active?: boolean): Promise<readonly WorkflowRun[]> {
  const answer = await callServer("routineRuns", routineId, active)
  return answer?.runs ?? []
}

/** All runs of a workflow on the server: those on a schedule, then those on demand. */
export async function listWorkflowCloudRuns(workflowId: string): Promise<WorkflowRuns> {
  const linked = routinesLinkedToWorkflow(await listAutomations(), workflowId)
  const routineIds = linked.map(({ id }) => id)
  const runs = await Promise.all(routineIds.map((id) => quietly(routineRuns(id))))
  return { routineIds, runs: runs.flatMap((list) => list ?? []) }
}
