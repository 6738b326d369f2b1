import { Agent, fetch, type RequestInit, type Response } from "undici"

// Node's own fetch gives up after five minutes without data; a model may think for longer.
const dispatcher = new Agent({ headersTimeout: 0, bodyTimeout: 0, connect: { timeout: 15_000 } })

export interface HttpOptions extends Omit<RequestInit, "dispatcher" | "signal"> {
  readonly signal?: AbortSignal
  /** For the whole exchange, reading the body included. Without it there is no limit. */
  readonly timeoutMs?: number
}

/**
 * The one way by which the host makes requests. Any status is an answer; a network failure throws, with the system's
 * code in `error.cause.code`, and a deadline throws an error named "TimeoutError".
 */
export function httpFetch(url: string | URL, options: HttpOptions = {}): Promise<Response> {
  const { signal, timeoutMs, ...init } = options
  const signals = [signal, timeoutMs === undefined ? undefined : AbortSignal.timeout(timeoutMs)]
  return fetch(url, { ...init, dispatcher, signal: AbortSignal.any(signals.filter((one) => one !== undefined)) })
}
