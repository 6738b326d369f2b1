import type { Routine } from "../../../common/records/automation.ts"
import { clampInterval, nextFireAt } from "../../../common/schedule.ts"

const MISSED = "Missed — it did not run when it was due. Run now still works."

/** The routine with its next run. One whose last date has passed is switched off. `last` is when it last ran. */
export function reschedule(routine: Routine, from: number, last = routine.lastRunAt): Routine {
  const schedule = normalized(routine.schedule)
  const nextRunAt = (routine.enabled ? nextFireAt(schedule, from, last) : null) ?? undefined
  const rescheduled = { ...routine, schedule, nextRunAt }
  const isOver = routine.enabled && nextRunAt === undefined
  if (!isOver || (schedule?.repeat !== "once" && schedule?.repeat !== "dates")) return rescheduled
  const isMissed = nextFireAt(schedule, routine.lastRunAt ?? 0) !== null
  const reason = schedule.repeat === "dates" ? "every date you set has passed" : "it was a one-off"
  const disabledReason = routine.disabledReason || (isMissed ? MISSED : `Finished — ${reason}.`)
  return { ...rescheduled, enabled: false, disabledReason }
}

/** The same after an edit. Only another schedule changes when it runs next: it may be due at this very moment. */
export function rescheduleEdited(routine: Routine, stored: Routine | null, now: number): Routine {
  const edited = reschedule(routine, now)
  const isAsPlanned =
    routine.enabled && stored?.enabled && stored.nextRunAt && reschedule(stored, now).nextRunAt === edited.nextRunAt
  return isAsPlanned ? { ...routine, schedule: edited.schedule, nextRunAt: stored.nextRunAt } : edited
}

function normalized(schedule: Routine["schedule"]): Routine["schedule"] {
  if (schedule?.repeat !== "interval") return schedule
  return { ...schedule, intervalMinutes: clampInterval(schedule.intervalMinutes) }
}
