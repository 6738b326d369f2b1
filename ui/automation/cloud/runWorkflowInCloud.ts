import { nanoid } from "nanoid"
import { messageOf } from "../../../common/failure.ts"
import type {
  CloudRoutine,
  CloudRunProgress,
  CloudRunStatus,
  Workflow,
  WorkflowStep,
} from "../../../common/records/automation.ts"
import { callServer } from "../../account/callServer.ts"
import { controlCloudRun, fetchRunProgress, isRunActive } from "../../account/cloudRuns.ts"
import { trackEvent } from "../../account/usageEvents.ts"
import type { AgentLoopCallbacks, TracedCall } from "../../engine/loop/agentLoop.ts"
import { quietly } from "../../state/quietly.ts"
import { listAutomations } from "../../state/workflowSchedules.ts"
import type { WorkflowRunResult } from "../workflows/runWorkflow.ts"
import {
  type AutomationContext,
  manualRoutinePayload,
  routineForWorkflow,
  routinesRunningWorkflow,
} from "./cloudRoutine.ts"
import { routineRuns } from "./workflowRuns.ts"

const CLOUD_RUN_POLL_MS = 2_500
const CLOUD_RUN_QUEUED_LIMIT_MS = 3 * 60_000
const CLOUD_RUN_RUNNING_LIMIT_MS = 15 * 60_000

export interface CloudRunContext extends AutomationContext {
  readonly callbacks: Pick<AgentLoopCallbacks, "onToolBegin" | "onToolEnd">
  readonly isAborted: () => boolean
}

export interface CloudRunResult extends WorkflowRunResult {
  readonly runId?: string
  readonly status?: CloudRunStatus
  /** It goes on without anybody watching here. */
  readonly stillRunning?: true
  readonly awaitingApproval?: true
  readonly creditsCharged?: number
}

const STOPPED = "Stopped at your request."
const ROW_NAMES: Readonly<Record<WorkflowStep["type"], string>> = { llm: "llm_block", subagent: "sub_agent_block" }

/** Runs a workflow once on the server and follows it for a while. Never fails: what went wrong is in the result. */
export async function runWorkflowInCloud(
  workflow: Workflow,
  input: string,
  context: CloudRunContext,
): Promise<CloudRunResult> {
  if (workflow.steps.length === 0) return failure("Workflow has no steps.")
  trackEvent("workflow_run", "cloud")
  const rows = new CloudRunTrace(context.callbacks)
  rows.open("run_workflow", `Submitting “${workflow.name}” to the cloud`)
  try {
    const routineId = await upsertWorkflowRoutine(workflow, context)
    if (context.isAborted()) {
      rows.close(false, "stopped")
      return failure(STOPPED)
    }
    const { id } = await callServer("runRoutine", routineId, input || null)
    rows.close(true, "done")
    return await followRun(id, workflow, rows, context)
  } catch (error) {
    rows.close(false, `ERROR: ${messageOf(error)}`)
    return failure(messageOf(error))
  }
}

const failure = (error: string): CloudRunResult => ({ ok: false, output: "", error })

async function followRun(
  runId: string,
  workflow: Workflow,
  rows: CloudRunTrace,
  { isAborted }: CloudRunContext,
): Promise<CloudRunResult> {
  const startedAt = Date.now()
  let last: CloudRunProgress | undefined
  let hasRun = false
  while (true) {
    await new Promise((resolve) => setTimeout(resolve, CLOUD_RUN_POLL_MS))
    if (isAborted()) {
      await quietly(controlCloudRun(runId, "stop"))
      rows.close(false, "stopped")
      return { ok: false, output: last?.output_text ?? "", runId, status: "canceled", error: STOPPED }
    }
    const waited = Date.now() - startedAt
    try {
      last = await fetchRunProgress(runId)
    } catch (error) {
      if (waited <= CLOUD_RUN_RUNNING_LIMIT_MS) continue
      const known = last && { status: last.status }
      rows.close(false, messageOf(error))
      return { ok: false, output: last?.output_text ?? "", runId, ...known, error: messageOf(error) }
    }
    hasRun ||= last.status === "running"
    rows.follow(workflow, last)
    const result = resultOf(last, {
      isLate: waited > CLOUD_RUN_RUNNING_LIMIT_MS,
      isStuck: !hasRun && waited > CLOUD_RUN_QUEUED_LIMIT_MS,
    })
    if (!result) continue
    rows.close(result.ok, result.note)
    const { note: _note, ...answer } = result
    return { ...answer, runId, status: last.status, creditsCharged: last.credits_charged }
  }
}

/** What there is to answer; nothing while it is worth waiting on. */
function resultOf(
  { status, output_text, awaiting_output, error }: CloudRunProgress,
  { isLate, isStuck }: { readonly isLate: boolean; readonly isStuck: boolean },
): (CloudRunResult & { readonly note: string }) | undefined {
  const output = output_text ?? ""
  switch (status) {
    case "succeeded":
      return { ok: true, output, note: "done" }
    case "failed":
    case "canceled": {
      const reason = error || (status === "canceled" ? "The run was stopped." : "The run failed.")
      return { ok: false, output, error: reason, note: error || status }
    }
    case "waiting":
      return {
        ok: true,
        output: awaiting_output || output,
        stillRunning: true,
        awaitingApproval: true,
        note: "waiting for approval",
      }
  }
  if (isStuck) {
    const reason =
      "The run was accepted but has not started on the server yet. It is queued and will still run — it can be watched in the Workflows tab under Runs."
    return { ok: false, output: "", stillRunning: true, error: reason, note: "still queued" }
  }
  return isLate ? { ok: true, output, stillRunning: true, note: "still running" } : undefined
}

/** The automation that is there to be started on demand, as the workflow is now. Answers its id. */
async function upsertWorkflowRoutine(workflow: Workflow, context: AutomationContext): Promise<string> {
  const automations = await listAutomations()
  const [existing] = routinesRunningWorkflow(automations, workflow.id)
  const active = existing && (await routineRuns(existing.id, true)).find(({ status }) => isRunActive(status))
  if (active) {
    throw new Error(
      `“${workflow.name}” already has a run in flight (${active.status}) started from a chat. Wait for it to finish — or open Workflows → Runs to watch, steer or stop it — before running it again.`,
    )
  }
  const body = manualRoutinePayload(workflow, context, routineForWorkflow(automations, workflow.id))
  if (existing && runsTheSame(existing, body)) return existing.id
  const stored = existing
    ? await callServer("updateRoutine", existing.id, body)
    : await callServer("createRoutine", body)
  return stored.id
}

const runsTheSame = (a: CloudRoutine, b: CloudRoutine): boolean =>
  a.workflow_json === b.workflow_json &&
  a.trigger_kind === b.trigger_kind &&
  a.enabled === b.enabled &&
  (a.max_cost_credits_per_run ?? null) === b.max_cost_credits_per_run &&
  JSON.stringify(a.attached_apps ?? []) === JSON.stringify(b.attached_apps)

/** Shows the run in the trace of whoever started it: one row at a time. */
class CloudRunTrace {
  readonly #callbacks: CloudRunContext["callbacks"]
  #row: TracedCall | undefined
  #step = -1

  constructor(callbacks: CloudRunContext["callbacks"]) {
    this.#callbacks = callbacks
  }

  open(name: string, text: string): void {
    this.#row = { id: `wfc_${nanoid(6)}`, name, arguments: JSON.stringify({ command: text }) }
    this.#callbacks.onToolBegin(this.#row)
  }

  close(ok: boolean, text: string): void {
    if (this.#row) this.#callbacks.onToolEnd(this.#row, text, ok)
    this.#row = undefined
  }

  /** Closes the row of a step that is over and opens that of the step at work. */
  follow({ steps }: Workflow, { status, step_index, step_total, step_title }: CloudRunProgress): void {
    const index = Math.max(0, step_index ?? 0)
    if (this.#row && this.#step !== index) this.close(true, "done")
    if (this.#row || status !== "running" || !step_total) return
    this.#step = index
    const step = steps[index]
    const title = step_title || step?.title || `Step ${index + 1}`
    const place = `step ${Math.min(index + 1, step_total)} of ${step_total}`
    this.open(ROW_NAMES[step?.type ?? "llm"], `${title} · ${place}`)
  }
}
