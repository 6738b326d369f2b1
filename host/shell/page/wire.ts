import { type Delivery, type HostMessage, withoutAbsentEnd } from "../bridge/messages.ts"
import { createPieceReader, FROM_HOST } from "../bridge/pieces.ts"
import type { PageWire } from "../shell.ts"
import type { Sender } from "./sender.ts"

type Listener = (...values: unknown[]) => void
type Wire = Omit<PageWire, "fact" | "pathForFile">

interface Waiting {
  resolve(value: unknown): void
  reject(error: Error): void
}

/** Answers the page's end of the transport, and the function to which the host delivers. */
export function createWire({ post }: Pick<Sender, "post">) {
  const waiting = new Map<number, Waiting>()
  const listeners = new Map<string, Set<{ readonly fn: Listener }>>()
  let lastId = 0

  const wire: Wire = {
    request(name, ...args) {
      const id = ++lastId
      return new Promise((resolve, reject) => {
        waiting.set(id, { resolve, reject })
        post({ id, name, args: withoutAbsentEnd(args) })
      })
    },
    send: (name, ...args) => post({ name, args: withoutAbsentEnd(args) }),
    listen(channel, fn) {
      const entry = { fn } // the same function may listen twice
      const all = listeners.get(channel) ?? new Set()
      listeners.set(channel, all.add(entry))
      return () => {
        if (all.delete(entry) && all.size === 0 && listeners.get(channel) === all) listeners.delete(channel)
      }
    },
  }

  function take(message: HostMessage): void {
    if ("channel" in message) {
      for (const { fn } of [...(listeners.get(message.channel) ?? [])]) callSafely(fn, message.values)
      return
    }
    const request = waiting.get(message.id)
    waiting.delete(message.id)
    if ("error" in message) request?.reject(new Error(message.error))
    else request?.resolve(message.value)
  }

  // Pushed messages keep their order, also while a long one is still on its way.
  let pushesBefore: Promise<void> | null = null

  function deliver(delivery: Delivery): void {
    if ("text" in delivery) {
      const message = JSON.parse(delivery.text) as HostMessage
      if (pushesBefore && "channel" in message) afterPushes(async () => message)
      else take(message)
    } else if (delivery.answers === undefined) afterPushes(() => fetchMessage(delivery.pieces))
    else {
      const id = delivery.answers
      fetchMessage(delivery.pieces).then(take, (error: Error) => take({ id, error: error.message }))
    }
  }

  function afterPushes(getMessage: () => Promise<HostMessage>): void {
    const message = getMessage()
    const turn: Promise<void> = (pushesBefore ?? Promise.resolve())
      .then(() => message)
      .then(take)
      .catch((error) => console.error(error))
      .then(() => {
        if (pushesBefore === turn) pushesBefore = null
      })
    pushesBefore = turn
  }

  return { wire, receive: (deliveries: readonly Delivery[]) => deliveries.forEach(deliver) }
}

/** One listener's failure must not keep a message from the others. */
function callSafely(fn: Listener, values: unknown[]): void {
  try {
    fn(...values)
  } catch (error) {
    reportError(error)
  }
}

/** So many pieces are on their way at once, which keeps both sides busy and leaves room for other messages. */
const PIECES_AHEAD = 4

async function fetchMessage(addresses: readonly string[]): Promise<HostMessage> {
  const readPiece = createPieceReader<HostMessage>(FROM_HOST)
  const fetchPiece = async (address: string) => (await fetch(address)).text()
  const coming: Promise<string>[] = []
  let asked = 0
  while (asked < addresses.length || coming.length > 0) {
    while (asked < addresses.length && coming.length < PIECES_AHEAD) coming.push(fetchPiece(addresses[asked++]!))
    const message = readPiece((await coming.shift())!)
    if (message) return message
  }
  throw new Error("The end of an answer has not arrived.")
}
