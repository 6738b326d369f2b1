import { randomUUID } from "node:crypto"
import { PAGE_ORIGIN } from "../address.ts"
import type { Session } from "../protocol/connection.ts"
import type { Off, PageRef } from "../shell.ts"
import { type Delivery, type HostMessage, type PageMessage, RECEIVE_FUNCTION, withoutAbsentEnd } from "./messages.ts"
import { createPieceReader } from "./pieces.ts"

/** Longer texts travel in pieces that the page fetches, so that short messages pass them on the way. */
const LONG_TEXT_LENGTH = 2 ** 20
const PIECE_BYTES = 2 ** 18

/** One load of the main page, as the host reaches it. */
export interface PageLink extends PageRef {
  answer(message: HostMessage & { readonly id: number }): void
  /** A piece of a long text. Each is handed out once. */
  takePiece(address: string): Uint8Array | undefined
  /** What the page sends comes in pieces when it is long. Answers the message with its last one. */
  readPiece(piece: string): PageMessage | null
  /** The page has been left, reloaded or closed. */
  end(): void
}

/** `contextId` belongs to this load alone, so nothing that was meant for it can reach the next one. */
export function createPageLink(session: Session, contextId: string): PageLink {
  const pieces = new Map<string, Uint8Array>()
  const goneSteps = new Set<() => void>()
  let outgoing: Delivery[] = []
  let isGone = false

  /** What one turn of the host sends goes to the page in one command. */
  function deliver(message: HostMessage): void {
    if (isGone) return
    const delivery = pack(message)
    if (outgoing.length === 0) setImmediate(flush)
    outgoing.push(delivery)
  }

  function flush(): void {
    const expression = `${RECEIVE_FUNCTION}(${JSON.stringify(outgoing)})`
    outgoing = []
    if (!isGone) session.tell("Runtime.evaluate", { expression, uniqueContextId: contextId })
  }

  function pack(message: HostMessage): Delivery {
    const text = JSON.stringify(message)
    if (text.length < LONG_TEXT_LENGTH) return { text }
    const bytes = Buffer.from(text)
    const addresses: string[] = []
    for (let start = 0; start < bytes.length; start += PIECE_BYTES) {
      const address = `${PAGE_ORIGIN}/shell/piece/${randomUUID()}`
      pieces.set(address, bytes.subarray(start, start + PIECE_BYTES))
      addresses.push(address)
    }
    return { pieces: addresses, answers: "id" in message ? message.id : undefined }
  }

  return {
    get gone() {
      return isGone
    },
    readPiece: createPieceReader(),
    push: (channel, ...values) => deliver({ channel, values: withoutAbsentEnd(values) }),
    answer: deliver,
    takePiece(address) {
      const piece = pieces.get(address)
      pieces.delete(address)
      return piece
    },
    onGone(fn): Off {
      if (isGone) fn()
      else goneSteps.add(fn)
      return () => void goneSteps.delete(fn)
    },
    end() {
      if (isGone) return
      isGone = true
      pieces.clear()
      for (const step of goneSteps) step()
      goneSteps.clear()
    },
  }
}
