import { nextRunAt } from "../common/cloudRoutine.ts"
import { type JsonRecord, listOf, parseJson, recordOf, textOf } from "../common/json.ts"
import type { WorkflowStep } from "../common/records/automation.ts"
import { workflowRunTagOf, workflowTagOf } from "../common/workflows.ts"
import type { Database } from "./database.ts"

/** What a list shows of a run. Transcripts are a thousand times as much. */
export const listedRun = "json_remove(progress, '$.segments', '$.output_text', '$.awaiting_output')"

export const automationTables = `
  create table if not exists automations (
    id text primary key,
    account text not null references accounts on delete cascade,
    fields text not null,
    enabled integer not null,
    next_run_at integer,
    credits real not null default 0,
    paused_at integer not null default 0,
    created_at integer not null,
    updated_at integer not null
  );
  create index if not exists automations_by_account on automations (account);
  create index if not exists automations_by_time on automations (next_run_at) where enabled;
  create table if not exists runs (
    id text primary key,
    automation text not null references automations on delete cascade,
    status text not null,
    created_at integer not null,
    progress text not null,
    state text not null
  );
  create index if not exists runs_listed on runs (automation, created_at, ${listedRun});
  create index if not exists runs_by_status on runs (status)`

export interface Automation {
  readonly id: string
  readonly account: string
  /** As the application sent them. */
  readonly fields: JsonRecord
  readonly enabled: boolean
  readonly next_run_at: number | null
  /** Spent since it was last switched on. */
  readonly credits: number
  readonly paused_at: number
  readonly created_at: number
  readonly updated_at: number
}

interface AutomationRow extends Omit<Automation, "fields" | "enabled"> {
  readonly fields: string
  readonly enabled: number
}

export function automationsWhere(db: Database, condition: string, ...values: (string | number)[]): Automation[] {
  return db
    .all<AutomationRow>(`select * from automations where ${condition} order by created_at, rowid`, ...values)
    .map((row) => ({ ...row, fields: JSON.parse(row.fields) as JsonRecord, enabled: row.enabled === 1 }))
}

export const automationById = (db: Database, id: string): Automation | null =>
  automationsWhere(db, "id = ?", id)[0] ?? null

export const stepsOf = ({ fields }: Automation): readonly WorkflowStep[] =>
  // The application wrote them, and each step is carried out by what it says.
  listOf(recordOf(parseJson(textOf(fields.workflow_json))).steps) as readonly WorkflowStep[]

/**
 * Switching on starts its spending anew. `fields` are those that it gets. Only another schedule changes when it runs next:
 * a run may be due, and wait for the one before it.
 */
export function switchAutomation(
  db: Database,
  { id, enabled, next_run_at, ...stored }: Automation,
  on: boolean,
  now: number,
  fields = stored.fields,
): void {
  const next = nextRunAt(fields, on, now)
  const isAsPlanned = enabled && on && next === nextRunAt(stored.fields, on, now)
  db.update("automations", id, {
    fields: JSON.stringify(fields),
    enabled: Number(on),
    next_run_at: isAsPlanned ? next_run_at : next,
    updated_at: now,
    ...(on !== enabled && (on ? { credits: 0 } : { paused_at: now })),
  })
}

/** Runs on demand have an automation of their own, and count against the limit of their workflow's scheduled one. */
function payerOf(db: Database, id: string): Automation | null {
  const automation = automationById(db, id)
  const tagged = ({ fields }: Automation) => ({ instruction: textOf(fields.instruction) })
  const workflow = automation && !workflowTagOf(tagged(automation)) && workflowRunTagOf(tagged(automation))
  if (!workflow) return automation
  const others = automationsWhere(db, "account = ?", automation.account)
  return others.find((other) => workflowTagOf(tagged(other)) === workflow) ?? automation
}

/** Why the automation may not ask a model any more, whether it is on or off. Null while it may. */
export function limitRefusal(db: Database, id: string): string | null {
  const payer = payerOf(db, id)
  const limit = payer?.fields.max_cost_credits_per_run
  if (!payer || typeof limit !== "number" || payer.credits < limit) return null
  return `Reached its $${limit / 100} spending limit. Turn the automation on, or raise the limit, to continue.`
}

export function spendCredits(db: Database, id: string, credits: number, now: number): void {
  const payer = payerOf(db, id)
  if (!payer) return
  db.run("update automations set credits = credits + ? where id = ?", credits, payer.id)
  if (limitRefusal(db, id)) switchAutomation(db, payer, false, now)
}
