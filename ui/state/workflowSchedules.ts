import type { StoredCloudRoutine, WorkflowSchedule } from "../../common/records/automation.ts"
import { knownTimeZone } from "../../common/timeZone.ts"
import { workflowTagOf } from "../../common/workflows.ts"
import { callServer } from "../account/callServer.ts"
import { quietly } from "./quietly.ts"

/** Each costs a question of its own. */
const MAX_RUN_CHECKS = 8

export async function listAutomations(): Promise<readonly StoredCloudRoutine[]> {
  return (await callServer("listRoutines"))?.routines ?? []
}

export async function workflowSchedules(
  automations: readonly StoredCloudRoutine[],
): Promise<Readonly<Record<string, WorkflowSchedule>>> {
  const scheduled = automations.flatMap((automation) => {
    const workflowId = workflowTagOf(automation)
    return workflowId && automation.workflow_json ? [{ workflowId, automation }] : []
  })
  const runs = await Promise.all(scheduled.slice(0, MAX_RUN_CHECKS).map(({ automation }) => isRunning(automation.id)))
  const running = new Set(scheduled.filter((_entry, index) => runs[index]).map(({ workflowId }) => workflowId))
  return Object.fromEntries(
    scheduled.map(({ workflowId, automation }) => [
      workflowId,
      {
        routineId: automation.id,
        label: cloudScheduleLabel(automation),
        nextRunAt: automation.next_run_at ?? null,
        running: running.has(workflowId),
        paused: automation.status === "paused" || !automation.enabled,
      },
    ]),
  )
}

async function isRunning(routineId: string): Promise<boolean> {
  const answer = await quietly(callServer("routineRuns", routineId, true))
  return (answer?.runs ?? []).some(({ status }) => status === "running" || status === "queued")
}

type Trigger = Pick<
  StoredCloudRoutine,
  "trigger_kind" | "schedule_type" | "at_hour" | "at_minute" | "run_at" | "timezone"
>

/** The trigger of an automation in short, such as "Daily 9:05 AM"; "" when it only runs by hand. */
function cloudScheduleLabel({ trigger_kind, schedule_type, at_hour, at_minute, run_at, timezone }: Trigger): string {
  if (trigger_kind === "manual") return ""
  if (trigger_kind === "app") return "On app event"
  if (trigger_kind === "webhook") return "On trigger"
  if (schedule_type === "daily" || schedule_type === "weekly" || schedule_type === "monthly") {
    const repeat = schedule_type[0]!.toUpperCase() + schedule_type.slice(1)
    return typeof at_hour === "number" ? `${repeat} ${clock(at_hour, at_minute ?? 0)}` : repeat
  }
  if (schedule_type !== "once") return "Scheduled"
  const day = run_at ? new Date(run_at) : undefined
  return day
    ? `Once · ${day.toLocaleDateString(undefined, { month: "short", day: "numeric", timeZone: knownTimeZone(timezone) })}`
    : "Once"
}

function clock(hour: number, minute: number): string {
  return `${hour % 12 || 12}:${String(minute).padStart(2, "0")} ${hour < 12 ? "AM" : "PM"}`
}
