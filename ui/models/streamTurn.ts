import type { HostBridge } from "../../common/bridge.ts"
import type { EngineEvent, ModelRequest } from "../../common/records/models.ts"

export type HearTurn = (event: EngineEvent) => void

/**
 * Starts a request, and answers how to stop it. What broken answers have cost is heard once, and only when no whole one
 * follows: the usage of that one would hold it too.
 */
export function streamTurn(
  aiStream: NonNullable<HostBridge["aiStream"]>,
  request: ModelRequest,
  hear: HearTurn,
): () => void {
  let spent: EngineEvent | null = null
  const hearSpent = () => {
    if (spent) hear(spent)
    spent = null
  }
  const stop = aiStream(request, (event) => {
    if (event.type === "spent") {
      spent = event
      return
    }
    if (event.type === "done") spent = null
    if (event.type === "error") hearSpent()
    hear(event)
  })
  return () => {
    stop()
    hearSpent()
  }
}
