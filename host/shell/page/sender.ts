import type { PageMessage } from "../bridge/messages.ts"
import { inPieces } from "../bridge/pieces.ts"

export interface Sender {
  post(message: PageMessage): void
  /** The page is going away, so nothing can wait. */
  sendAll(): void
}

/**
 * Sends messages to the host, a long one in pieces between which the page draws and short ones pass it. Messages of one
 * group keep their order: no save may overtake the one before, and no "cancel" what it cancels.
 */
export function createSender(sendText: (text: string) => void): Sender {
  const waiting = new Map<string, string[]>()
  const { port1, port2 } = new MessageChannel()
  let isInHurry = false

  // Unlike a timer, this goes on at full pace while nobody sees the page.
  port1.onmessage = () => {
    const [next] = waiting
    if (!next) return
    const [group, pieces] = next
    sendText(pieces.shift()!)
    waiting.delete(group)
    if (pieces.length > 0) waiting.set(group, pieces) // behind the others
    if (waiting.size > 0) port2.postMessage(null)
  }

  return {
    post(message) {
      const group = message.name.split(".", 1)[0]!
      const pieces = inPieces(message)
      const before = waiting.get(group)
      if (before) before.push(...pieces)
      else if (pieces.length === 1 || isInHurry) for (const piece of pieces) sendText(piece)
      else {
        if (waiting.size === 0) port2.postMessage(null)
        waiting.set(group, pieces)
      }
    },
    sendAll() {
      for (const pieces of waiting.values()) for (const piece of pieces) sendText(piece)
      waiting.clear()
      // The user may stay after all.
      isInHurry = true
      setTimeout(() => {
        isInHurry = false
      })
    },
  }
}
