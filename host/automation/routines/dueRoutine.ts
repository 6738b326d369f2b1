import type { Routine } from "../../../common/records/automation.ts"

export const TICK_MS = 30_000
const MISSED_AFTER_MS = 2 * TICK_MS
/** Nobody will report on it any more. */
const STALE_RUN_MS = 6 * 60 * 60_000

/** What the clock does with a routine: `skip` passes over a time at which the application was closed or asleep. */
export function judgeRoutine(
  { enabled, running, runningSince = 0, nextRunAt, catchUp }: Routine,
  now: number,
): "wait" | "release" | "schedule" | "catchup" | "skip" {
  if (running) return now - runningSince > STALE_RUN_MS ? "release" : "wait"
  if (!enabled || nextRunAt === undefined || nextRunAt > now) return "wait"
  if (now - nextRunAt <= MISSED_AFTER_MS) return "schedule"
  return catchUp ? "catchup" : "skip"
}
