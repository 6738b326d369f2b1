import type { PageMessage } from "../bridge/messages.ts"
import { FROM_PAGE, inPieces } from "../bridge/pieces.ts"

export interface Sender {
  post(message: PageMessage): void
  /** The page is going away, so nothing can wait. */
  sendAll(): void
}

/** A stopped tool call would still run if it arrived after its stop, and the two have no group's name. */
const groupOf = (name: string): string => (name === "stopTools" ? "invokeTool" : name.split(".", 1)[0]!)

/**
 * Sends messages to the host, a long one in pieces between which the page draws and short ones pass it. Messages of one
 * group keep their order: no save may overtake the one before, and no "cancel" what it cancels.
 */
export function createSender(sendText: (text: string) => void): Sender {
  const waiting = new Map<string, Iterator<string, undefined>[]>()
  const { port1, port2 } = new MessageChannel()
  let isInHurry = false

  // Unlike a timer, this goes on at full pace while nobody sees the page.
  port1.onmessage = () => {
    const [next] = waiting
    if (!next) return
    const [group, messages] = next
    const { value, done } = messages[0]!.next()
    if (done) messages.shift()
    else sendText(value)
    waiting.delete(group)
    if (messages.length > 0) waiting.set(group, messages) // behind the others
    if (waiting.size > 0) port2.postMessage(null)
  }

  function sendNow(pieces: Iterator<string, undefined>): void {
    for (let piece = pieces.next(); !piece.done; piece = pieces.next()) sendText(piece.value)
  }

  return {
    post(message) {
      const group = groupOf(message.name)
      const pieces = inPieces(message, FROM_PAGE)
      const before = waiting.get(group)
      if (before) before.push(typeof pieces === "string" ? [pieces].values() : pieces)
      else if (typeof pieces === "string") sendText(pieces)
      else if (isInHurry) sendNow(pieces)
      else {
        if (waiting.size === 0) port2.postMessage(null)
        waiting.set(group, [pieces])
      }
    },
    sendAll() {
      for (const messages of waiting.values()) messages.forEach(sendNow)
      waiting.clear()
      // The user may stay after all.
      isInHurry = true
      setTimeout(() => {
        isInHurry = false
      })
    },
  }
}
