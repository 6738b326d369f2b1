import { setTimeout as wait } from "node:timers/promises"
import { messageOf } from "../../common/failure.ts"
import type { HiddenPage, HiddenPages } from "../shell/shell.ts"

const SETTLE_POLL_MS = 150
/** The same height so many times in a row: the document has settled. */
const EQUAL_READINGS = 3
const LOAD_TIMEOUT_MS = 12_000

export interface PageWindow {
  readonly width: number
  readonly height: number
  readonly background?: string
  readonly isLight?: boolean
}

/** Opens a page that nobody sees. It goes away with the end of `use`, however that comes. */
export async function withHiddenPage<T>(
  hidden: HiddenPages,
  window: PageWindow,
  use: (page: HiddenPage) => Promise<T>,
): Promise<T> {
  const page = await hidden.open({ kind: "document", ...window })
  try {
    return await use(page)
  } finally {
    await page.destroy()
  }
}

/** A page that is opened ahead of its use. Like any other it serves one document, and whoever takes it destroys it. */
export interface SparePage {
  /** Opens the page that the next `take` answers. It goes away when nobody comes for it. */
  prepare(): void
  take(): Promise<HiddenPage>
}

const SPARE_MS = 20_000

export function createSparePage(hidden: HiddenPages, window: PageWindow): SparePage {
  const open = () => hidden.open({ kind: "document", ...window })
  let spare: Promise<HiddenPage | null> | undefined
  let timer: NodeJS.Timeout | undefined
  function handOut(): Promise<HiddenPage | null> | undefined {
    const page = spare
    spare = undefined
    clearTimeout(timer)
    return page
  }
  return {
    prepare() {
      if (spare) return
      spare = open().catch(() => null) // whoever needs one tries again, and hears why
      timer = setTimeout(() => void handOut()?.then((page) => page?.destroy()), SPARE_MS).unref()
    },
    async take() {
      const page = await handOut()
      return page && !page.destroyed ? page : open()
    },
  }
}

export async function loadDocument(page: HiddenPage, url: string): Promise<void> {
  let status = 200
  const stop = page.onStatus((answered) => {
    status = answered
  })
  try {
    await page.load(url, LOAD_TIMEOUT_MS)
  } catch (error) {
    throw /ERR_TIMED_OUT/.test(messageOf(error)) ? new Error("document load timed out") : error
  } finally {
    stop()
  }
  if (status >= 400) throw new Error(`the document could not be read (${status})`)
}

/**
 * Waits until the document stops growing, or the time is over. `heightCode` gives its height, 0 while there is nothing
 * to see. Answers the settled height and the last one seen.
 */
export async function settle(
  page: HiddenPage,
  heightCode: string,
  timeoutMs: number,
): Promise<{ readonly settled?: number; readonly last: number }> {
  const end = Date.now() + timeoutMs
  let last = 0
  let equal = 0
  for (let left = timeoutMs; left > 0 && !page.destroyed; left = end - Date.now()) {
    const height = Number(await page.evaluate(heightCode, { timeoutMs: left }).catch(() => 0)) || 0
    if (height > 0) {
      equal = height === last ? equal + 1 : 1
      last = height
      if (equal === EQUAL_READINGS) return { settled: height, last }
    }
    await wait(Math.min(SETTLE_POLL_MS, Math.max(0, end - Date.now())))
  }
  return { last }
}
