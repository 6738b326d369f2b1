import type { HostResult } from "../../../common/records/account.ts"
import type { Routine } from "../../../common/records/automation.ts"
import type { Slice } from "../slice.ts"

export interface RoutineActions {
  loadRoutines: () => Promise<void>
  setRoutineEnabled: (routineId: string, enabled: boolean) => Promise<void>
  runRoutineNow: (routineId: string) => Promise<HostResult>
  /** Answers the routine as the host stored it. */
  saveRoutine: (routine: Routine) => Promise<Routine | null>
  deleteRoutine: (routineId: string) => Promise<void>
  scheduleChat: (chatId: string) => Promise<Routine | null>
}

export const routineActions: Slice<RoutineActions> = () => ({}) as RoutineActions
