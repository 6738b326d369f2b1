import type { Readable, Writable } from "node:stream"
import type { ProtocolMapping } from "devtools-protocol/types/protocol-mapping.js"
import type { Off } from "../shell.ts"
import { encodeMessage, readMessages } from "./cbor.ts"

type Commands = ProtocolMapping.Commands
type Events = ProtocolMapping.Events

export type Command = keyof Commands
export type CommandParams<Method extends Command> = Commands[Method]["paramsType"]
export type CommandResult<Method extends Command> = Commands[Method]["returnType"]

/** The browser itself, or one of its pages, frames and workers. */
export interface Session {
  readonly id: string | undefined
  /** Rejects when the browser refuses, and when the target goes before it has answered. */
  send<Method extends Command>(method: Method, ...params: CommandParams<Method>): Promise<CommandResult<Method>>
  /** For commands whose target may have gone: then nobody waits for the outcome. */
  tell<Method extends Command>(method: Method, ...params: CommandParams<Method>): void
  on<Event extends keyof Events>(event: Event, listener: (params: Events[Event][0]) => void): Off
}

export interface Connection {
  readonly browser: Session
  session(id: string): Session
}

interface Waiting {
  readonly method: string
  readonly sessionId: string | undefined
  resolve(result: unknown): void
  reject(error: Error): void
}

interface Message {
  readonly id?: number
  readonly result?: unknown
  readonly error?: { readonly message: string }
  readonly method?: string
  readonly params?: unknown
  readonly sessionId?: string
}

type Listener = (params: never) => void

/** Speaks the DevTools protocol over the two pipes of a browser. */
export function connect(toBrowser: Writable, fromBrowser: Readable): Connection {
  const waiting = new Map<number, Waiting>()
  const listeners = new Map<string, Set<Listener>>()
  const crashed = new Set<string>()
  let lastId = 0
  let isOpen = true

  const eventKey = (sessionId: string | undefined, event: string) => `${sessionId ?? ""} ${event}`

  function send(sessionId: string | undefined, method: string, params: object = {}): Promise<unknown> {
    return new Promise((resolve, reject) => {
      if (!isOpen) return reject(new Error(`${method}: the browser has ended`))
      const needsPage = method.startsWith("Runtime.")
      if (needsPage && crashed.has(sessionId ?? "")) return reject(new Error(`${method}: the page has crashed`))
      const id = ++lastId
      waiting.set(id, { method, sessionId, resolve, reject })
      toBrowser.write(encodeMessage({ id, method, params, sessionId }))
    })
  }

  function session(id: string | undefined): Session {
    return {
      id,
      // The table of commands gives the types of what goes in and comes out; the wire does not know them.
      send: (method, ...params) => send(id, method, params[0]) as never,
      tell: (method, ...params) => void send(id, method, params[0]).catch(() => {}),
      on(event, listener) {
        const key = eventKey(id, event)
        const known = listeners.get(key) ?? new Set()
        listeners.set(key, known.add(listener as Listener))
        return () => {
          known.delete(listener as Listener)
        }
      },
    }
  }

  /** A command to a target that closes or crashes is never answered. Loading it again brings a crashed one back. */
  function rejectWaiting(reason: string, concerns: (sessionId: string | undefined) => boolean): void {
    for (const [id, { method, sessionId, reject }] of waiting) {
      if (concerns(sessionId) && waiting.delete(id)) reject(new Error(`${method}: ${reason}`))
    }
  }

  function forgetSession(sessionId: string): void {
    rejectWaiting("the page has closed", (id) => id === sessionId)
    for (const key of listeners.keys()) if (key.startsWith(`${sessionId} `)) listeners.delete(key)
  }

  function receive({ id, result, error, method, params, sessionId }: Message): void {
    if (method === undefined) {
      const command = waiting.get(id as number)
      waiting.delete(id as number)
      if (error) command?.reject(new Error(error.message))
      else command?.resolve(result)
      return
    }
    for (const listener of [...(listeners.get(eventKey(sessionId, method)) ?? [])]) listener(params as never)
    if (method === "Target.detachedFromTarget") forgetSession((params as { sessionId: string }).sessionId)
    if (method === "Inspector.targetCrashed" && sessionId) {
      crashed.add(sessionId)
      rejectWaiting("the page has crashed", (id) => id === sessionId)
    }
    if (method === "Inspector.targetReloadedAfterCrash" && sessionId) crashed.delete(sessionId)
  }

  readMessages(fromBrowser, (message) => receive(message as Message))
  fromBrowser.on("close", () => {
    isOpen = false
    rejectWaiting("the browser has ended", () => true)
  })
  // A write just after the browser's end fails; what waits for its answer is rejected above.
  toBrowser.on("error", () => {})
  fromBrowser.on("error", () => {})

  return { browser: session(undefined), session }
}

/** The protocol's types describe its other form, in which bytes are Base64 text. Here they travel as they are. */
export const asProtocolBytes = (bytes: Uint8Array): string => bytes as unknown as string
export const fromProtocolBytes = (bytes: string): Buffer => bytes as unknown as Buffer

/** An answer as the protocol's types describe it. */
export function asJson<Result>(result: Result): Result {
  const fields = Object.entries(result ?? {}).map(([name, value]) => [
    name,
    Buffer.isBuffer(value) ? value.toString("base64") : value,
  ])
  return Object.fromEntries(fields) as Result
}
