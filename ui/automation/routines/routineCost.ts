import { getBridge } from "../../bridge.ts"
import { quietly } from "../../state/quietly.ts"

/** What all runs of the routine have cost, also those that its log no longer holds. */
export async function routineCostUsd(routineId: string): Promise<number> {
  const host = getBridge()?.routines
  const [runs = [], routines = []] = await Promise.all([quietly(host?.runs?.(routineId, 0)), quietly(host?.list?.())])
  const dropped = routines.find(({ id }) => id === routineId)?.droppedCostUsd ?? 0
  return runs.reduce((sum, { costUsd = 0 }) => sum + costUsd, dropped)
}
