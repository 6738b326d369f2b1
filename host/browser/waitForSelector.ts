import { setTimeout as wait } from "node:timers/promises"
import { messageOf } from "../../common/failure.ts"
import type { HiddenPage } from "../shell/shell.ts"
import { evalIn } from "./evalIn.ts"
import type { Target } from "./page/requests.ts"

const DEFAULT_MS = 8000
const POLL_MS = 180

type Waited = { readonly ok: true; readonly label: unknown } | { readonly ok: false; readonly error: string }

/** Waits until a page shows something. A selector that is none, and a page that does not answer, end the wait at once. */
export async function waitForSelector(
  page: HiddenPage,
  target: Target,
  timeoutMs: number,
  stop: AbortSignal,
): Promise<Waited> {
  const end = Date.now() + Math.min(30_000, Math.max(200, timeoutMs || DEFAULT_MS))
  while (Date.now() < end) {
    try {
      const { ok, found, label, error } = await evalIn(page, { do: "presence", target }, 5000)
      if (!ok) return { ok: false, error: String(error) }
      if (found) return { ok: true, label }
    } catch (error) {
      return { ok: false, error: messageOf(error) }
    }
    await wait(POLL_MS, undefined, { signal: stop })
  }
  const { selector, text } = target
  return { ok: false, error: `timed out waiting for ${selector ? `selector "${selector}"` : `text "${text}"`}` }
}
