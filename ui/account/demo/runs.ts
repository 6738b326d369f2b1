import { nanoid } from "nanoid"
import type { CloudRunProgress, Workflow } from "../../../common/records/automation.ts"
import { ServerCallError } from "../callServer.ts"
import { isRunActive } from "../cloudRuns.ts"
import { openRoutine } from "./routines.ts"
import { positionOf, progressOf, type SimulatedRun } from "./simulatedRun.ts"

const runs = new Map<string, SimulatedRun>()

function openRun(id: string): SimulatedRun {
  const run = runs.get(id)
  if (!run) throw new ServerCallError("Run not found.", 404)
  return run
}

const runProgress = (id: string): CloudRunProgress => progressOf(openRun(id), Date.now())

/** Newest first. */
const runsOf = (routineId: string): CloudRunProgress[] =>
  [...runs.values()].flatMap((run) => (run.routineId === routineId ? runProgress(run.id) : [])).reverse()

/** A run that is over stays as it is. The note is for the step after the present one. */
function change(id: string, fields: Partial<SimulatedRun>, note?: string | null): CloudRunProgress {
  const [run, now] = [openRun(id), Date.now()]
  const { ranMs, stepIndex, status } = positionOf(run, now)
  const notes = note ? [...run.notes, { stepIndex: stepIndex + 1, text: note }] : run.notes
  if (isRunActive(status)) runs.set(id, { ...run, ranMs, since: now, notes, ...fields })
  return runProgress(id)
}

export const runMethods = {
  runRoutine(routineId: string) {
    const { steps = [] } = JSON.parse(openRoutine(routineId).workflow_json ?? "{}") as Partial<Workflow>
    if (steps.length === 0) throw new ServerCallError("This workflow has no steps.", 400)
    const [id, now] = [`run_${nanoid(8)}`, Date.now()]
    runs.set(id, {
      id,
      routineId,
      steps,
      startedAt: now,
      ranMs: 0,
      since: now,
      heldBy: null,
      approvedUpTo: 0,
      notes: [],
    })
    return runProgress(id)
  },
  runProgress,
  routineRuns: (routineId: string) => ({ runs: runsOf(routineId) }),
  clearRoutineRuns(routineId: string) {
    for (const { id, status } of runsOf(routineId)) if (!isRunActive(status)) runs.delete(id)
  },
  deleteRun: (id: string) => void runs.delete(openRun(id).id),
  steerRun: (id: string, note: string) => change(id, {}, note),
  controlRun: (id: string, action: "stop" | "pause" | "resume") =>
    change(id, { heldBy: action === "resume" ? null : action }),
  /** Only a rejection without a note ends the run. */
  decideRun(id: string, approve: boolean, note?: string | null) {
    const { status, step_index } = runProgress(id)
    if (status !== "waiting") throw new ServerCallError("This run is not waiting for an answer.", 409)
    return change(id, approve || note ? { approvedUpTo: step_index + 1 } : { heldBy: "stop" }, note)
  },
}
