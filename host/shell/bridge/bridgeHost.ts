import { setTimeout as wait } from "node:timers/promises"
import { messageOf } from "../../../common/failure.ts"
import type { BridgeHost, PageRef } from "../shell.ts"
import type { PageMessage } from "./messages.ts"
import type { PageLink } from "./pageLink.ts"

type Handler = (args: unknown[], from: PageRef) => unknown

export interface BridgeRegistry extends BridgeHost {
  /** Starts at once, so that messages are taken up in the order in which the page has sent them. */
  receive(message: PageMessage, from: PageLink): void
  /** Settles when what the page has asked in its last moments is done, which may be the saving of the user's work. */
  finishRecent(): Promise<void>
  /** Every fact, read now; "members" names all that is registered. */
  readFacts(): Record<string, unknown>
}

const RECENT_MS = 2000

/** Keeps what the areas have registered, and answers the page by it. */
export function createBridge(currentPage: () => PageRef | null): BridgeRegistry {
  const handlers = new Map<string, Handler>()
  const listeners = new Map<string, Handler>()
  const facts = new Map<string, () => unknown>()
  const running = new Map<Promise<void>, number>()

  async function answer(id: number, { name, args }: PageMessage, from: PageLink): Promise<void> {
    try {
      const handler = handlers.get(name)
      if (!handler) throw new Error(`The host does not know "${name}".`)
      from.answer({ id, value: await handler(args, from) })
    } catch (error) {
      from.answer({ id, error: messageOf(error) })
    }
  }

  return {
    handle: (name, fn) => void handlers.set(name, fn),
    listen: (name, fn) => void listeners.set(name, fn),
    fact: (name, read) => void facts.set(name, read),
    push: (channel, ...values) => currentPage()?.push(channel, ...values),
    receive(message, from) {
      const { id, name, args } = message
      const work = id === undefined ? attempt(() => listeners.get(name)?.(args, from)) : answer(id, message, from)
      running.set(work, Date.now())
      void work.then(() => running.delete(work))
    },
    async finishRecent() {
      const recent = [...running].filter(([, startedAt]) => Date.now() - startedAt < RECENT_MS)
      await Promise.race([Promise.all(recent.map(([work]) => work)), wait(RECENT_MS, undefined, { ref: false })])
    },
    readFacts() {
      const members = [...handlers.keys(), ...listeners.keys(), ...facts.keys()]
      const read = [...facts].map(([name, fn]): [string, unknown] => [name, readFact(fn)])
      return { members, ...Object.fromEntries(read) }
    },
  }
}

function readFact(read: () => unknown): unknown {
  try {
    return read()
  } catch {
    return false
  }
}

/** Nobody waits for the outcome of a one-way message, whether it fails at once or later. */
async function attempt(act: () => unknown): Promise<void> {
  try {
    await act()
  } catch {}
}
