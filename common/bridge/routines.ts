import type { HostResult } from "../records/account.ts"
import type {
  Routine,
  RoutineDueEvent,
  RoutineFinishPatch,
  RoutineRun,
  RoutineRunPatch,
} from "../records/automation.ts"
import { request, subscription } from "./kinds.ts"

export const routines = {
  routines: {
    /** From now on the page can run what is due, or, with false, no more. */
    ready: request<(canRun?: boolean) => HostResult>(),
    list: request<() => readonly Routine[]>(),
    save: request<(routine: Routine) => HostResult<{ routine: Routine }>>(),
    delete: request<(id: string) => HostResult>(),
    /** Newest first: 100 when there is no limit, all with 0. */
    runs: request<(id: string, limit?: number) => readonly RoutineRun[]>(),
    record: request<(run: RoutineRunPatch) => HostResult>(),
    /** Runs it now, whether it is switched on or not. */
    fire: request<(id: string) => HostResult<{ runId: string }>>(),
    finish: request<(id: string, outcome: RoutineFinishPatch) => HostResult<{ routine: Routine }>>(),
    setEnabled: request<(id: string, enabled: boolean) => HostResult<{ routine: Routine }>>(),
    onDue: subscription<[event: RoutineDueEvent]>(),
    /** The clock has skipped a time, moved one, or given up on a run. */
    onChanged: subscription<[]>(),
  },
}
