import type { Pty } from "../shell/shell.ts"

const PERIOD_MS = 16
const MAX_CHARS = 49_152

/**
 * Hands on what a shell prints: at once when it says little, else in pieces that a page can draw in time. A program that
 * prints faster is made to wait, so that Ctrl+C ends it on the screen too.
 */
export function paceOutput(pty: Pick<Pty, "pause" | "resume">, send: (text: string) => void) {
  let waiting = ""
  let timer: NodeJS.Timeout | undefined

  function flush(): void {
    clearTimeout(timer)
    timer = undefined
    if (!waiting) return
    if (waiting.length >= MAX_CHARS) pty.resume()
    send(waiting)
    waiting = ""
    timer = setTimeout(flush, PERIOD_MS)
  }

  return {
    take(text: string): void {
      waiting += text
      if (!timer) flush()
      else if (waiting.length >= MAX_CHARS) pty.pause()
    },
    flush,
  }
}
