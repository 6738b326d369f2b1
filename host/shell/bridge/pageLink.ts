import { randomUUID } from "node:crypto"
import { PAGE_ORIGIN } from "../address.ts"
import type { Session } from "../protocol/connection.ts"
import type { Off, PageRef } from "../shell.ts"
import { type Delivery, type HostMessage, type PageMessage, RECEIVE_FUNCTION, withoutAbsentEnd } from "./messages.ts"
import { createPieceReader, FROM_HOST, FROM_PAGE, inPieces } from "./pieces.ts"

/** One load of the main page, as the host reaches it. */
export interface PageLink extends PageRef {
  answer(message: HostMessage & { readonly id: number }): void
  /** A piece of a long text. Each is handed out once. */
  takePiece(address: string): string | undefined
  /** What the page sends comes in pieces when it is long. Answers the message with its last one. */
  readPiece(piece: string): PageMessage | null
  /** The page has been left, reloaded or closed. */
  end(): void
}

/** `contextId` belongs to this load alone, so nothing that was meant for it can reach the next one. */
export function createPageLink(session: Session, contextId: string): PageLink {
  const pieces = new Map<string, string>()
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

  /** The page fetches the pieces of a long message, so that short ones pass it on the way. */
  function pack(message: HostMessage): Delivery {
    const packed = inPieces(message, FROM_HOST)
    if (typeof packed === "string") return { text: packed }
    const addresses = Array.from(packed, (piece) => {
      const address = `${PAGE_ORIGIN}/shell/piece/${randomUUID()}`
      pieces.set(address, piece)
      return address
    })
    return { pieces: addresses, answers: "id" in message ? message.id : undefined }
  }

  return {
    get gone() {
      return isGone
    },
    readPiece: createPieceReader<PageMessage>(FROM_PAGE),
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
