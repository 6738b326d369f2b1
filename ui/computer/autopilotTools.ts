import type { HostBridge } from "../../common/bridge.ts"
import { messageOf } from "../../common/failure.ts"
import { type JsonRecord, textOf } from "../../common/json.ts"
import type { AddedTask, AutopilotTrigger } from "../../common/records/autopilot.ts"
import type { ToolResult } from "../../common/records/tools.ts"
import { toolFailure as autopilotToolError } from "../../common/tools/result.ts"
import { getBridge } from "../bridge.ts"
import { autopilotToolSchemas } from "../engine/tools/autopilotSchemas.ts"
import type { EngineRun } from "../engine/turn/engineRun.ts"
import { awaitDecision, type TaskDecision, taskApprovalResolvers } from "../state/decisions.ts"
import { quietly } from "../state/quietly.ts"
import type { PageTool } from "../tools/registry.ts"

type Autopilot = HostBridge["autopilot"]

/** What the user reads before a task may run. */
export interface TaskRequest {
  readonly taskId: string
  readonly name: string
  readonly sheet: string
  readonly source: string
}

/** Small programs that the agent writes and the user approves. */
export const autopilotTools: PageTool = {
  schemas: autopilotToolSchemas,
  run(name, args, { run }) {
    const autopilot = getBridge()?.autopilot
    return name === "write_task"
      ? runWriteTask(args, autopilot, (request) => requestTaskApproval(run, request))
      : runAutopilotStatus(autopilot)
  },
}

export const hasAutopilotBridge = (autopilot: Autopilot): boolean =>
  typeof autopilot?.add === "function" && typeof autopilot.approve === "function"

const NOT_HERE = "Autopilot is only available in the desktop app."

/** Hands a task to the host, puts it to the user, and arms it when they allow it. */
export async function runWriteTask(
  args: JsonRecord,
  autopilot: Autopilot,
  ask: (request: TaskRequest) => Promise<TaskDecision>,
): Promise<ToolResult> {
  if (!autopilot || !hasAutopilotBridge(autopilot)) return autopilotToolError(NOT_HERE)
  const source = textOf(args.source)
  if (!source.trim()) return autopilotToolError("write_task needs `source`: the complete task module as JavaScript.")
  let added: Awaited<ReturnType<NonNullable<typeof autopilot.add>>> | undefined
  try {
    added = await autopilot.add?.(source)
  } catch (error) {
    return autopilotToolError(`Autopilot could not take the task: ${messageOf(error)}`)
  }
  if (!added?.ok) return notAccepted(added)

  const { id, task, sheet } = added
  const { approved, stopped } = await ask({ taskId: id, name: task?.name || "Task", sheet: textOf(sheet), source })
  if (approved) return arm(autopilot, added, args.run_now === true)
  await quietly(autopilot.remove?.(id))
  if (stopped) return { ok: false, result: "(the user stopped the turn before deciding on the task)" }
  return answer({
    ok: false,
    declined: true,
    note: "The user declined this task, so it was discarded. Ask what they would change — narrower access, a different trigger, a different job — before writing another.",
  })
}

function notAccepted(answer: object | undefined): ToolResult {
  const { errors, error } = (answer ?? {}) as { errors?: readonly string[]; error?: string }
  const note = "The task was not accepted and nothing was shown to the user. Fix every error and call write_task again."
  return { ok: false, result: JSON.stringify({ ok: false, errors: errors ?? [error || "invalid task"], note }) }
}

async function arm(autopilot: NonNullable<Autopilot>, { id, task }: AddedTask, runNow: boolean): Promise<ToolResult> {
  let status: { readonly name?: string; readonly triggers?: readonly AutopilotTrigger[] } | undefined
  try {
    const armed = await autopilot.approve?.(id, { trusted: false })
    if (armed && !armed.ok) throw new Error(armed.error)
    status = armed?.status
  } catch (error) {
    return autopilotToolError(`The user approved, but arming the task failed: ${messageOf(error)}`)
  }
  const run = runNow ? await quietly(autopilot.runNow?.(id)) : undefined
  const triggers = status?.triggers ?? []
  return answer({
    ok: true,
    approved: true,
    id,
    name: status?.name || task?.name,
    triggers,
    ...(run && { run }),
    note: [
      "The task is approved and armed. It runs on its triggers with nobody watching, within exactly what the sheet said; the user can see its runs, pause it, or remove it in Settings → Autopilot.",
      unavailableNote(triggers.filter(({ status }) => status !== "armed")),
      run && (run.ok ? "A first run was queued now." : `The first run could not start: ${run.error}.`),
    ]
      .filter(Boolean)
      .join(" "),
  })
}

function unavailableNote(triggers: readonly AutopilotTrigger[]): string {
  const told = triggers.map(({ kind, reason }) => `the ${kind} trigger is unavailable (${reason})`)
  return told.length ? `Note: ${told.join("; ")} — tell the user.` : ""
}

async function runAutopilotStatus(autopilot: Autopilot): Promise<ToolResult> {
  if (!autopilot || !hasAutopilotBridge(autopilot)) return autopilotToolError(NOT_HERE)
  try {
    const snapshot = await autopilot.snapshot?.()
    if (!snapshot?.ok) return autopilotToolError(snapshot?.error || "Could not read Autopilot.")
    const { paused, tasks, recent } = snapshot
    return answer({ ok: true, paused: Boolean(paused), tasks, recent: recent ?? [] })
  } catch (error) {
    return autopilotToolError(`Could not read Autopilot: ${messageOf(error)}`)
  }
}

/** Puts the task's card into the answer and waits for the user. */
function requestTaskApproval({ turn, reply }: EngineRun, request: TaskRequest): Promise<TaskDecision> {
  const { token, answer } = awaitDecision<TaskDecision>(taskApprovalResolvers, turn, { approved: false, stopped: true })
  reply.addSegment({ kind: "task_approval", token, ...request })
  return answer
}

const answer = (fields: JsonRecord): ToolResult => ({ ok: true, result: JSON.stringify(fields) })
