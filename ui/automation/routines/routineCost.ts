import type { Routine } from "../../../common/records/automation.ts"
import type { Chat } from "../../../common/records/chat.ts"
import { getBridge } from "../../bridge.ts"
import type { ModelChoice } from "../../models/countedCost.ts"
import { quietly } from "../../state/quietly.ts"

/** What the runs are made with: a chat of the user's keeps its own model. */
export const choiceOf = (routine: Routine, chats: Readonly<Record<string, Chat>>): ModelChoice =>
  (routine.target?.kind === "chat" && chats[routine.target.chatId]) || routine

/** What all runs of the routine have cost, also those that its log no longer holds. */
export async function routineCostUsd(routineId: string): Promise<number> {
  const host = getBridge()?.routines
  const [runs = [], routines = []] = await Promise.all([quietly(host?.runs?.(routineId, 0)), quietly(host?.list?.())])
  const dropped = routines.find(({ id }) => id === routineId)?.droppedCostUsd ?? 0
  return runs.reduce((sum, { costUsd = 0 }) => sum + costUsd, dropped)
}
