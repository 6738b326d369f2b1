import { Agent, fetch, Headers, type RequestInit, type Response } from "undici"
import { messageOf } from "../common/failure.ts"

// A model may think for many minutes before its first byte, so only the caller's own deadline ends a request.
const agent = new Agent({ headersTimeout: 0, bodyTimeout: 0, connect: { timeout: 15_000 } })

export interface HttpOptions extends Omit<RequestInit, "dispatcher"> {
  /** Ends the whole exchange, the reading of the body included. */
  readonly timeoutMs?: number
}

/** `fetch` for everything that the host asks of the network. A refused answer is an answer, no failure. */
export async function httpFetch(url: string | URL, { timeoutMs, ...init }: HttpOptions = {}): Promise<Response> {
  const deadlines = [init.signal, timeoutMs === undefined ? null : AbortSignal.timeout(timeoutMs)]
  const signals = deadlines.filter((signal) => signal !== null && signal !== undefined)
  return fetch(url, {
    ...init,
    headers: checkedHeaders(init.headers),
    dispatcher: agent,
    signal: signals.length > 1 ? AbortSignal.any(signals) : (signals[0] ?? null),
  })
}

// The library's own error quotes the whole value, which may be a key.
function checkedHeaders(headers: RequestInit["headers"]): Headers {
  try {
    return new Headers(headers)
  } catch {
    throw new TypeError("A header holds a character that cannot be sent.")
  }
}

/** Why a request failed, in the system's words: the client itself only says that it did. */
export const networkReason = (error: unknown): string =>
  messageOf(error instanceof Error && error.cause instanceof Error && error.cause.message ? error.cause : error)
