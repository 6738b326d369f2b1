import type { CloudRun, Workflow } from "../../../common/records/automation.ts"
import { callServer } from "../../account/callServer.ts"
import { quietly } from "../../state/quietly.ts"
import { listAutomations, workflowRunTagOf } from "../../state/workflowSchedules.ts"

/** All runs of a workflow on the server, on demand and on a schedule. */
export async function listWorkflowCloudRuns(workflowId: string): Promise<readonly CloudRun[]> {
  const automations = (await listAutomations()).filter((automation) => workflowRunTagOf(automation) === workflowId)
  const answers = await Promise.all(
    automations.map(({ id }) => quietly(callServer<{ runs?: readonly CloudRun[] }>("routineRuns", id))),
  )
  return answers.flatMap((answer) => answer?.runs ?? []).sort((a, b) => b.created_at.localeCompare(a.created_at))
}

export async function runInCloud(_workflow: Workflow, _input: string): Promise<string> {
  return ""
}
