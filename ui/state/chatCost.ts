import { changeChat } from "./changes.ts"
import { useAppStore } from "./store.ts"

/**
 * Counts for the chat what was spent beside its own answers: on sub-agents, workflows, and questions of the application.
 * The chat's statistics leave it out, and spending limits hold for it too. Undefined: nobody knows what it has cost.
 */
export function addHelperCost(chatId: string | undefined, costUsd: number | undefined): void {
  if (!chatId || costUsd === 0) return
  useAppStore.setState((state) =>
    changeChat(state, chatId, ({ helperCost = { usd: 0, uncounted: 0 } }) => ({
      helperCost: {
        usd: helperCost.usd + (costUsd ?? 0),
        uncounted: helperCost.uncounted + (costUsd === undefined ? 1 : 0),
      },
    })),
  )
}

/** All that was spent for the chat, and how many answers of unknown cost are missing in the sum. */
export function costOfChat(chatId: string): { readonly usd: number; readonly uncounted: number } {
  const { claudeStats, liveTurnCostUsd = 0, helperCost } = useAppStore.getState().chats[chatId] ?? {}
  // A turn that was stopped has not yet added what it cost to the chat's total.
  const usd = (claudeStats?.totalCostUsd ?? 0) + liveTurnCostUsd + (helperCost?.usd ?? 0)
  return { usd, uncounted: helperCost?.uncounted ?? 0 }
}
