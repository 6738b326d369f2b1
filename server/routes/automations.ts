import { nextRunAt } from "../../common/cloudRoutine.ts"
import type { JsonRecord } from "../../common/json.ts"
import type {
  CloudRoutine,
  CloudRunProgress,
  StoredCloudRoutine,
  WorkflowRun,
} from "../../common/records/automation.ts"
import {
  type Automation,
  automationById,
  automationsWhere,
  automationTables,
  limitRefusal,
  stepsOf,
  switchAutomation,
} from "../automations.ts"
import { newId } from "../database.ts"
import { flag, optionalText, text } from "../fields.ts"
import { type Call, created, jsonText, type Reply, type Route } from "../http.ts"
import { refuse } from "../refusals.ts"
import { decided, finished, isFinished } from "../runRules.ts"
import { listedRuns, queueRun, runById, type StoredRun, saveRun } from "../runs.ts"

export const tables = [automationTables]

export const routes: readonly Route[] = [
  ["GET", "/v1/automations", listAutomations],
  ["POST", "/v1/automations", createAutomation],
  ["PATCH", "/v1/automations/:automation", updateAutomation],
  ["DELETE", "/v1/automations/:automation", deleteAutomation],
  ["POST", "/v1/automations/:automation/pause", (call) => turn(call, false)],
  ["POST", "/v1/automations/:automation/resume", (call) => turn(call, true)],
  ["POST", "/v1/automations/:automation/run", runAutomation],
  ["GET", "/v1/automations/:automation/runs", listRuns],
  ["DELETE", "/v1/automations/:automation/runs", clearRuns],
  ["DELETE", "/v1/automations/runs/:run", deleteRun],
  ["GET", "/v1/automations/runs/:run/progress", (call) => openRun(call).progress],
  ["POST", "/v1/automations/runs/:run/steer", steer],
  ["POST", "/v1/automations/runs/:run/control", control],
  ["POST", "/v1/automations/runs/:run/decision", decide],
]

// ---- automations ----

const toRecord = (automation: Automation): StoredCloudRoutine => ({
  // As the application sent them.
  ...(automation.fields as unknown as CloudRoutine),
  id: automation.id,
  enabled: automation.enabled,
  status: automation.enabled ? "active" : "paused",
  next_run_at: automation.next_run_at === null ? null : new Date(automation.next_run_at).toISOString(),
  created_at: new Date(automation.created_at).toISOString(),
  updated_at: new Date(automation.updated_at).toISOString(),
})

function open({ db, account, params }: Call): Automation {
  const automation = automationById(db, params.automation!)
  return automation?.account === account.id ? automation : refuse(404, "This automation is no longer there.")
}

function listAutomations({ db, account }: Call): { readonly routines: readonly StoredCloudRoutine[] } {
  return { routines: automationsWhere(db, "account = ?", account.id).map(toRecord) }
}

function createAutomation({ db, account, body, now }: Call): Reply<StoredCloudRoutine> {
  const enabled = body.enabled === true
  const id = newId()
  db.insert("automations", {
    id,
    account: account.id,
    fields: JSON.stringify(body),
    enabled: Number(enabled),
    next_run_at: nextRunAt(body, enabled, now),
    created_at: now,
    updated_at: now,
  })
  return created(toRecord(automationById(db, id)!))
}

function updateAutomation(call: Call): StoredCloudRoutine {
  const { db, body, now } = call
  const automation = open(call)
  const fields: JsonRecord = { ...automation.fields, ...body }
  const enabled = "enabled" in body ? flag(body, "enabled") : automation.enabled
  switchAutomation(db, automation, enabled, now, fields)
  return toRecord(automationById(db, automation.id)!)
}

function deleteAutomation(call: Call): void {
  call.db.run("delete from automations where id = ?", open(call).id)
}

function turn(call: Call, on: boolean): StoredCloudRoutine {
  const automation = open(call)
  switchAutomation(call.db, automation, on, call.now)
  return toRecord(automationById(call.db, automation.id)!)
}

function runAutomation(call: Call): Reply<WorkflowRun> {
  const { db, body, now, services } = call
  const automation = open(call)
  if (stepsOf(automation).length === 0) refuse(400, "This workflow has no steps.")
  const spent = limitRefusal(db, automation.id)
  if (spent) refuse(409, spent)
  const input = optionalText(body, "input") ?? ""
  const run = queueRun(db, automation, { trigger_reason: "manual", iteration: 1, input, isScheduled: false }, now)
  services.runner.wake()
  return created(run)
}

// ---- runs ----

function openRun({ db, account, params }: Call): StoredRun {
  const run = runById(db, params.run!)
  const isOwn = run && automationById(db, run.automation)?.account === account.id
  return isOwn ? run : refuse(404, "This run is no longer available.")
}

function listRuns(call: Call): Reply {
  return jsonText(`{"runs":${listedRuns(call.db, open(call).id, call.query.has("active"))}}`)
}

function clearRuns(call: Call): void {
  const sql = "delete from runs where automation = ? and status in ('succeeded', 'failed', 'canceled')"
  call.db.run(sql, open(call).id)
}

function deleteRun(call: Call): void {
  const { progress } = openRun(call)
  if (!isFinished(progress)) refuse(409, "This run is still at work. Stop it first.")
  call.db.run("delete from runs where id = ?", progress.id)
}

/** Stores what became of a run, lets it go on, and answers it. */
function change({ db, services }: Call, run: StoredRun): CloudRunProgress {
  saveRun(db, run)
  services.runner.wake()
  return run.progress
}

function steer(call: Call): CloudRunProgress {
  const run = openRun(call)
  const { id, step_index, control: ordered } = run.progress
  if (isFinished(run.progress)) refuse(409, "This run has finished.")
  if (call.services.runner.isAtWork(id) && (ordered === "stop" || step_index === run.state.steps.length - 1)) {
    refuse(409, "This run is in its last step, so no step is left that could read this.")
  }
  const note = text(call.body, "note", { min: 1 })
  return change(call, { ...run, state: { ...run.state, notes: [...run.state.notes, note] } })
}

function control(call: Call): CloudRunProgress {
  const run = openRun(call)
  const { progress } = run
  const action = call.query.get("action")
  if (isFinished(progress)) return progress
  if (action === "stop") {
    // Between two steps there is no end of a step to wait for, and nobody knows it while the model gives no answer.
    const stopped =
      call.services.runner.isAtWork(progress.id) && !progress.delay
        ? ({ ...progress, control: "stop" } as const)
        : finished(progress, "canceled", new Date(call.now).toISOString())
    return change(call, { ...run, progress: stopped })
  }
  if (progress.status !== "running") return progress
  if (action === "pause") return change(call, { ...run, progress: { ...progress, control: "pause" } })
  if (action === "resume") return change(call, { ...run, progress: { ...progress, control: null } })
  return refuse(400, "A run can be stopped, paused or resumed.")
}

function decide(call: Call): CloudRunProgress {
  const run = openRun(call)
  const answer = { approve: flag(call.body, "approve"), note: optionalText(call.body, "note")?.trim() }
  if (run.progress.status !== "waiting") refuse(409, "This run is not waiting for an answer.")
  return change(call, { ...run, ...decided(run, answer, new Date(call.now).toISOString()) })
}
