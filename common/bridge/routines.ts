import type { HostResult } from "../records/account.ts"
import type { Routine, RoutineDueEvent, RoutineRun } from "../records/automation.ts"
import { request, subscription } from "./kinds.ts"

export const routines = {
  routines: {
    ready: request<() => void>(),
    list: request<() => readonly Routine[]>(),
    save: request<(routine: Routine) => HostResult<{ routine: Routine }>>(),
    delete: request<(id: string) => HostResult>(),
    runs: request<(id: string, limit?: number) => readonly RoutineRun[]>(),
    record: request<(run: RoutineRun) => HostResult>(),
    fire: request<(id: string) => HostResult<{ runId: string }>>(),
    finish: request<(id: string, patch: Partial<Routine>) => HostResult>(),
    setEnabled: request<(id: string, enabled: boolean) => HostResult<{ routine: Routine }>>(),
    onDue: subscription<[event: RoutineDueEvent]>(),
  },
}
