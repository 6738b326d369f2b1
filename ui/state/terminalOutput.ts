import type { Unsubscribe } from "../../common/bridge/kinds.ts"
import { getBridge } from "../bridge.ts"

// What a terminal prints while no view shows it waits here, so that its tile can be opened later or moved.

/** `isPast`: it was printed before this page was loaded. The host sends more once it was `drawn`. */
type Output = (text: string, isPast: boolean, drawn?: () => void) => void

/** What a terminal shows. */
export interface TerminalScreenSnapshot {
  readonly text: string
  /** A program has the whole screen, so that there is no history. */
  readonly isAltScreen: boolean
}

type Chunk = readonly [text: string, isPast: boolean]

const MAX_WAITING_CHARS = 262_144

const handlers = new Map<string, Output>()
const waiting = new Map<string, Chunk[]>()
const snapshots = new Map<string, () => TerminalScreenSnapshot>()
let listening = false

/** Hands over what a terminal printed so far, then all that follows. Answers how to stop. */
export function subscribeTerminalOutput(terminalId: string, handler: Output): Unsubscribe {
  keepTerminalOutput()
  const chunks = waiting.get(terminalId) ?? []
  waiting.delete(terminalId)
  handlers.set(terminalId, handler)
  for (const chunk of chunks) handler(...chunk)
  return () => {
    if (handlers.get(terminalId) === handler) handlers.delete(terminalId)
  }
}

export function dropTerminalOutput(terminalId: string): void {
  handlers.delete(terminalId)
  waiting.delete(terminalId)
}

/** Registers who can tell what is on a terminal's screen. Answers how to withdraw. */
export function registerTerminalSnapshot(terminalId: string, read: () => TerminalScreenSnapshot): Unsubscribe {
  snapshots.set(terminalId, read)
  return () => {
    if (snapshots.get(terminalId) === read) snapshots.delete(terminalId)
  }
}

export function readTerminalSnapshot(terminalId: string): TerminalScreenSnapshot | undefined {
  try {
    return snapshots.get(terminalId)?.()
  } catch {
    return undefined
  }
}

/** Called before the first shell starts, whose tile may take a moment to load. */
export function keepTerminalOutput(): void {
  const onData = getBridge()?.terminal?.onData
  if (listening || !onData) return
  listening = true
  onData((terminalId, text, isPast = false) => {
    const handler = handlers.get(terminalId)
    const drawn = () => getBridge()?.terminal?.drawn?.(terminalId)
    if (handler) return handler(text, isPast, drawn)
    keep(terminalId, [text, isPast])
    drawn()
  })
}

function keep(terminalId: string, chunk: Chunk): void {
  const chunks = waiting.get(terminalId) ?? []
  waiting.set(terminalId, chunks)
  chunks.push(chunk)
  let total = chunks.reduce((sum, [text]) => sum + text.length, 0)
  while (total > MAX_WAITING_CHARS && chunks.length > 1) total -= chunks.shift()![0].length
}
