import { isDemoMode } from "../account/callServer.ts"
import { getBridge } from "../bridge.ts"
import { provideServices } from "../state/services.ts"
import { useAppStore } from "../state/store.ts"
import { registerTurnDriver } from "../state/turnDrivers.ts"
import { stopAllSubAgents } from "./agents/stopAllSubAgents.ts"
import { copyTranscripts } from "./history/copyTranscripts.ts"

/**
 * The built-in engine: it carries a chat turn from the user's message to the answer. `turn/runEngineTurn.ts` is where
 * to start reading. Its code loads with the first message.
 */
export function startEngine(): void {
  registerTurnDriver("pmr", async (turn) => {
    // Outside the application no model can be reached, and the demo has none but the user's own.
    const canAsk = getBridge() && (!isDemoMode() || useAppStore.getState().providerGroups.length > 0)
    if (!canAsk) return (await import("./preview/playDemoReply.ts")).playDemoReply(turn)
    return (await import("./turn/runEngineTurn.ts")).runEngineTurn(turn)
  })
  provideServices({
    compactHistory: async (chatId) => (await import("./compaction/compactHistory.ts")).compactHistory(chatId),
    copyTranscripts,
    stopAllSubAgents,
  })
}
