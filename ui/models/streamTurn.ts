import type { HostBridge } from "../../common/bridge.ts"
import type { EngineEvent, ModelRequest } from "../../common/records/models.ts"

export type HearTurn = (event: EngineEvent) => void

/** Settles once all is heard that the request has cost. */
export type StopTurn = () => Promise<void>

const LAST_WORD_MS = 1000

/**
 * Starts a request, and answers how to stop it. What broken answers have cost is heard once, and only when no whole one
 * follows: the usage of that one would hold it too. After the stop nothing else is heard.
 */
export function streamTurn(
  aiStream: NonNullable<HostBridge["aiStream"]>,
  request: ModelRequest,
  hear: HearTurn,
): StopTurn {
  let spent: EngineEvent | null = null
  let isStopped = false
  let end = () => {}
  const ended = new Promise<void>((resolve) => {
    end = resolve
  })
  const stop = aiStream(request, (event) => {
    if (event.type === "spent") {
      spent = event
      return
    }
    if (event.type === "uncounted") return hear({ type: "spent", usage: {} })
    if (event.type === "done") spent = isStopped && event.usage ? { type: "spent", usage: event.usage } : null
    const isEnd = event.type === "done" || event.type === "error"
    if (isEnd && spent) hear(spent)
    if (!isStopped) hear(event)
    if (isEnd) end()
  })
  return () => {
    isStopped = true
    stop()
    // The host may be waiting for something that cannot be broken off.
    setTimeout(end, LAST_WORD_MS)
    return ended
  }
}
