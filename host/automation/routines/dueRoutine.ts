import type { Routine } from "../../../common/records/automation.ts"

export const TICK_MS = 30_000
const MISSED_AFTER_MS = 2 * TICK_MS

/** What the clock does with a routine: `skip` passes over a time at which the application was closed or asleep. */
export function judgeRoutine(
  { enabled, running, nextRunAt, catchUp }: Routine,
  now: number,
): "wait" | "schedule" | "catchup" | "skip" {
  if (running || !enabled || nextRunAt === undefined || nextRunAt > now) return "wait"
  if (now - nextRunAt <= MISSED_AFTER_MS) return "schedule"
  return catchUp ? "catchup" : "skip"
}
