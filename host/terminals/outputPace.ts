import type { Pty } from "../shell/shell.ts"

const MIN_REST_MS = 16
const MAX_REST_MS = 250
const MAX_CHARS = 32_768

/**
 * Hands on what a shell prints, a piece at a time: the next one when the page has drawn the last, and has had as long
 * for everything else. A program that prints faster is made to wait, so that Ctrl+C ends it on the screen too.
 * `send` answers whether there is a page that will call for more by `drawn`.
 */
export function paceOutput(pty: Pick<Pty, "pause" | "resume">, send: (text: string) => boolean) {
  let waiting = ""
  let isPaused = false
  let drawnSince: number | undefined
  let rest: NodeJS.Timeout | undefined

  function sendNext(): void {
    clearTimeout(rest)
    rest = undefined
    if (!waiting) return
    const text = waiting
    waiting = ""
    drawnSince = Date.now()
    if (!send(text)) drawn()
    if (isPaused) pty.resume()
    isPaused = false
  }

  function drawn(): void {
    if (drawnSince === undefined) return
    const tookMs = Date.now() - drawnSince
    drawnSince = undefined
    rest = setTimeout(sendNext, Math.min(Math.max(tookMs, MIN_REST_MS), MAX_REST_MS))
  }

  return {
    take(text: string): void {
      waiting += text
      if (drawnSince === undefined && !rest) sendNext()
      else if (waiting.length >= MAX_CHARS && !isPaused) {
        isPaused = true
        pty.pause()
      }
    },
    drawn,
    /** Sends what is left without waiting for the page. */
    flush: sendNext,
  }
}
