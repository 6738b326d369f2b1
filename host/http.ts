import { Agent, fetch, type RequestInit, type Response } from "undici"

// A model may think for many minutes before its first byte, so only the caller's own deadline ends a request.
const agent = new Agent({ headersTimeout: 0, bodyTimeout: 0, connect: { timeout: 15_000 } })

export interface HttpOptions extends Omit<RequestInit, "dispatcher"> {
  /** Ends the whole exchange, the reading of the body included. */
  readonly timeoutMs?: number
}

/** `fetch` for everything that the host asks of the network. A refused answer is an answer, no failure. */
export function httpFetch(url: string | URL, { timeoutMs, ...init }: HttpOptions = {}): Promise<Response> {
  const deadlines = [init.signal, timeoutMs === undefined ? null : AbortSignal.timeout(timeoutMs)]
  const signals = deadlines.filter((signal) => signal !== null && signal !== undefined)
  return fetch(url, {
    ...init,
    dispatcher: agent,
    signal: signals.length > 1 ? AbortSignal.any(signals) : (signals[0] ?? null),
  })
}
