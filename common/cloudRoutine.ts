import { type JsonRecord, textOf } from "./json.ts"
import type { CloudRoutine } from "./records/automation.ts"
import { nextFireAt } from "./schedule.ts"
import { knownTimeZone } from "./timeZone.ts"

/** An automation of the server that does nothing yet, and only when it is told to. */
export const blankAutomation: CloudRoutine = {
  name: "",
  // A workflow without a step of one model still needs one for the automation.
  model: "openai/gpt-4o-mini",
  instruction: "",
  workflow_json: null,
  document_ids: [],
  output_to_document: false,
  timezone: "UTC",
  enabled: false,
  loop_enabled: false,
  loop_mode: "fixed",
  loop_max_iterations: 1,
  loop_goal: null,
  loop_stop_condition: null,
  max_cost_credits_per_run: null,
  loop_budget_credits: null,
  attached_apps: [],
  trigger_kind: "manual",
  app_triggers: [],
}

/**
 * When it runs next after somebody has set the clock back; the stored time otherwise. `next` may be one slot further than
 * the clock says: a clock that went back a little brings no time twice.
 */
export function nextRunByTheClock(fields: JsonRecord, next: number, now: number): number {
  const first = fields.schedule_type === "once" ? null : nextRunAt(fields, true, now)
  if (first === null) return next
  const latest = fields.schedule_type === "interval" ? first : (nextRunAt(fields, true, first) ?? first)
  return next > latest ? first : next
}

/** Null: it is off, or something else than the clock starts it. `last` is when it was last due. */
export function nextRunAt(fields: JsonRecord, enabled: boolean, now: number, last?: number): number | null {
  if (!enabled || fields.trigger_kind !== "schedule") return null
  const schedule = {
    repeat: fields.schedule_type,
    runAt: fields.run_at,
    intervalMinutes: fields.interval_minutes,
    atHour: fields.at_hour,
    atMinute: fields.at_minute,
    weekdays: fields.weekdays,
    dayOfMonth: fields.day_of_month,
    endAt: fields.end_at,
  }
  return nextFireAt(schedule, now, last, timeZoneOf(fields))
}

/** By whose clocks an automation works. */
export const timeZoneOf = ({ timezone }: JsonRecord): string => knownTimeZone(textOf(timezone)) ?? "UTC"
