import type { CloudRunProgress } from "../common/records/automation.ts"
import { type Automation, listedRun, stepsOf } from "./automations.ts"
import { type Database, newId } from "./database.ts"
import type { Run, RunState } from "./runRules.ts"

interface RunRow {
  readonly automation: string
  readonly progress: string
  readonly state: string
}

export interface StoredRun extends Run {
  readonly automation: string
}

export function runsWhere(db: Database, condition: string, ...values: string[]): StoredRun[] {
  return db
    .all<RunRow>(`select * from runs where ${condition} order by created_at desc, rowid desc`, ...values)
    .map(({ automation, progress, state }) => ({
      automation,
      progress: JSON.parse(progress) as CloudRunProgress,
      state: JSON.parse(state) as RunState,
    }))
}

/** As JSON, newest first. Nothing is read of the runs but this. */
export function listedRuns(db: Database, automation: string, isActive: boolean): string {
  const runs = isActive
    ? `runs where automation = ? and status in ('queued', 'running', 'waiting')`
    : // Left to itself, the database would take the transcripts apart again.
      "runs indexed by runs_listed where automation = ?"
  // Put together by the database: thousands of rows would take longer to hand over than to read.
  const sql = `select group_concat(run) as list from (select ${listedRun} as run from ${runs} order by created_at desc)`
  return `[${db.one<{ list: string | null }>(sql, automation)?.list ?? ""}]`
}

export const runById = (db: Database, id: string): StoredRun | null => runsWhere(db, "id = ?", id)[0] ?? null

/** Whether a run that the schedule started, or a further round of it, is not over yet. */
export const hasScheduledRun = (db: Database, automation: string): boolean =>
  db.one(
    `select id from runs where automation = ? and status in ('queued', 'running', 'waiting')
      and json_extract(state, '$.isScheduled') limit 1`,
    automation,
  ) !== undefined

export function saveRun(db: Database, { progress, state }: Run): void {
  const { id, status } = progress
  db.update("runs", id, { status, progress: JSON.stringify(progress), state: JSON.stringify(state) })
}

export function queueRun(
  db: Database,
  automation: Automation,
  start: Pick<CloudRunProgress, "trigger_reason" | "iteration"> & Pick<RunState, "input" | "isScheduled">,
  now: number,
): CloudRunProgress {
  const { input, isScheduled, ...reason } = start
  const steps = stepsOf(automation)
  const progress: CloudRunProgress = {
    id: newId(),
    status: "queued",
    created_at: new Date(now).toISOString(),
    started_at: null,
    finished_at: null,
    progress_at: null,
    step_index: 0,
    step_total: steps.length,
    step_title: steps[0]?.title ?? null,
    control: null,
    awaiting_step_title: null,
    awaiting_output: null,
    segments: [],
    output_preview: null,
    output_text: null,
    error: null,
    ...reason,
    credits_charged: 0,
    tool_calls: 0,
  }
  const state: RunState = { steps, input, previous: input, variables: {}, notes: [], isScheduled }
  const row = { id: progress.id, automation: automation.id, status: progress.status, created_at: now }
  db.insert("runs", { ...row, progress: JSON.stringify(progress), state: JSON.stringify(state) })
  return progress
}
