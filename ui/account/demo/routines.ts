import { nanoid } from "nanoid"
import { blankAutomation, nextRunAt } from "../../../common/cloudRoutine.ts"
import type { CloudRoutine, StoredCloudRoutine, Workflow } from "../../../common/records/automation.ts"
import { workflowTag } from "../../../common/workflows.ts"
import { featuredModels } from "../../models/featuredModels.ts"
import { slugNamed } from "../../models/modelRows.ts"
import { ServerCallError } from "../callServer.ts"
import { detectedTimeZone } from "../timeZones.ts"
import { isoTime } from "./isoTime.ts"
import { competitorWatch, revenueDigest } from "./workflows.ts"

function demoRoutineDefaults(partial: Partial<StoredCloudRoutine>): StoredCloudRoutine {
  const routine = {
    ...blankAutomation,
    id: `routine_${nanoid(8)}`,
    timezone: detectedTimeZone(),
    trigger_kind: "schedule",
    schedule_type: "weekly",
    weekdays: [0],
    at_hour: 9,
    at_minute: 0,
    enabled: true,
    ...partial,
  }
  const now = Date.now()
  const next = nextRunAt(routine, routine.enabled, now)
  return {
    created_at: isoTime(now),
    ...routine,
    updated_at: isoTime(now),
    status: routine.enabled ? "active" : "paused",
    next_run_at: next === null ? null : isoTime(next),
  }
}

const routines = new Map<string, StoredCloudRoutine>()

function keep(partial: Partial<StoredCloudRoutine>): StoredCloudRoutine {
  const routine = demoRoutineDefaults(partial)
  routines.set(routine.id, routine)
  return routine
}

const running = ({ id, name, steps }: Workflow) => ({
  name,
  instruction: `Run the "${name}" workflow. ${workflowTag(id)}`,
  // The server knows the models by their full names.
  workflow_json: JSON.stringify({ steps }, (field, value) =>
    field === "model" ? (slugNamed(value, featuredModels) ?? value) : value,
  ),
})

keep({ id: "routine_demo_digest", ...running(revenueDigest) })
keep({ id: "routine_demo_watch", ...running(competitorWatch), weekdays: [0, 3], at_hour: 8 })

export function openRoutine(id: string): StoredCloudRoutine {
  const routine = routines.get(id)
  if (!routine) throw new ServerCallError("This automation is no longer there.", 404)
  return routine
}

export const routineMethods = {
  listRoutines: () => ({ routines: [...routines.values()] }),
  getRoutine: openRoutine,
  createRoutine: (body: CloudRoutine) => keep(body),
  updateRoutine: (id: string, change: Partial<CloudRoutine>) => keep({ ...openRoutine(id), ...change }),
  deleteRoutine: (id: string) => void routines.delete(id),
  pauseRoutine: (id: string) => keep({ ...openRoutine(id), enabled: false }),
  resumeRoutine: (id: string) => keep({ ...openRoutine(id), enabled: true }),
}
