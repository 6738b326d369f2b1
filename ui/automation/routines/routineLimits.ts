import type { Routine, RoutineTarget } from "../../../common/records/automation.ts"
import type { PermissionMode } from "../../../common/records/tools.ts"

export interface RoutineRefusal {
  readonly status: "stopped" | "failed"
  readonly error: string
  readonly disableReason: string
}

/**
 * Why a run must not begin; it switches the routine off. `runCount` counts this run already, and the mode is the one it
 * would work in.
 */
export function refusalOf(routine: Routine, costUsd: number, permissionMode: PermissionMode): RoutineRefusal | null {
  const { maxRuns, maxUsdTotal, runCount = 1 } = routine
  if (maxRuns && runCount > maxRuns) {
    return {
      status: "stopped",
      error: `Reached its limit of ${maxRuns} runs.`,
      disableReason: `Finished — it reached its limit of ${maxRuns} runs.`,
    }
  }
  if (maxUsdTotal && costUsd >= maxUsdTotal) {
    return {
      status: "stopped",
      error: `Reached its $${maxUsdTotal} spending limit.`,
      disableReason: `Off — it reached its $${maxUsdTotal} spending limit. Raise the limit to continue.`,
    }
  }
  if (needsApprovals(permissionMode)) {
    return {
      status: "failed",
      error: `Its permission mode (${permissionMode}) needs someone to approve each step, and a scheduled run has nobody to ask.`,
      disableReason: "Off — its permission mode needs approvals a scheduled run cannot ask for.",
    }
  }
  return null
}

/** What a run in "auto" would ask about. */
export const REFUSED_IN_AUTO =
  "buttons that send, pay or delete, on pages and in programs, programs that were not allowed in its chat, commands that delete folders or many files at once, force-pushes, and anything outside the working folder"

export const needsApprovals = (mode: PermissionMode): boolean => mode === "review" || mode === "plan"

/** Why the routine ends with the run that has just been made. */
export function limitReached({ maxRuns, maxUsdTotal, runCount = 1 }: Routine, costUsd: number): string | undefined {
  if (maxRuns && runCount >= maxRuns) return `Finished — it reached its limit of ${maxRuns} runs.`
  if (maxUsdTotal && costUsd >= maxUsdTotal) return `Off — it reached its $${maxUsdTotal} spending limit.`
  return undefined
}

/** How full a conversation may be, from 0 to 1, before the next run starts another. */
export function rollThreshold(target: RoutineTarget | undefined): number | undefined {
  if (!target || target.kind === "fresh") return undefined
  const percent = target.rollAtContextPct || (target.kind === "rolling" ? 70 : 0)
  return percent ? Math.min(0.95, Math.max(0.05, percent / 100)) : undefined
}
