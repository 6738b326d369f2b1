import { setTimeout as wait } from "node:timers/promises"
import { type CheckRecord, isHarmless, type PageState } from "../../../common/documents/checkRecord.ts"
import { messageOf } from "../../../common/failure.ts"
import type { HiddenPage, HiddenPages } from "../../shell/shell.ts"
import { loadDocument, withHiddenPage } from "../hiddenDocument.ts"
import { DOC_CHECK_PREFIX, type MemoryDocuments } from "../memoryDocuments.ts"
import type { DocRun, DocSmokeResult } from "./checkReport.ts"

const WINDOW = { width: 1000, height: 800 }
const MAX_HTML_CHARS = 4_000_000
const SETTLE_MS = 700
const MAX_CLICKS = 5
/** After a click, so that what it started can fail. */
const CLICK_PAUSE_MS = 220
const READ_TIMEOUT_MS = 5_000
const STATE_PROBE = "__pmrCheck.state()"

const NOTHING: CheckRecord = { errors: [], rejections: [], console: [], csp: [], calls: [] }

/**
 * Opens a document where nobody sees it, clicks some of its controls and answers what went wrong. The document's calls
 * have no effect. Never rejects.
 */
export async function runDocSmoke(
  html: string,
  hidden: HiddenPages,
  memDocs: Pick<MemoryDocuments, "lend">,
): Promise<DocSmokeResult> {
  if (!html.trim()) return { skipped: true, reason: "empty document" }
  if (html.length > MAX_HTML_CHARS) return { skipped: true, reason: "too large to run" }
  try {
    return await memDocs.lend(DOC_CHECK_PREFIX, html, (url) =>
      withHiddenPage(hidden, WINDOW, (page) => tryOut(page, url)),
    )
  } catch (error) {
    return { skipped: true, reason: messageOf(error) }
  }
}

async function tryOut(page: HiddenPage, url: string): Promise<DocSmokeResult> {
  const printed: string[] = []
  // It hears errors from before the page can note them itself.
  page.onConsole((level, text) => {
    if (level === "error" && !isHarmless(text)) printed.push(plainly(text).slice(0, 300))
  })
  try {
    await loadDocument(page, url)
  } catch (error) {
    return { failedToLoad: messageOf(error) }
  }
  await wait(SETTLE_MS)
  const ask = <Answer>(code: string) => page.evaluate(code, { timeoutMs: READ_TIMEOUT_MS }) as Promise<Answer>
  const readRecord = () => ask<CheckRecord | null>("JSON.parse(JSON.stringify(__pmrCheck))")

  let atLoad: CheckRecord
  let state: PageState
  try {
    atLoad = (await readRecord()) ?? NOTHING
    state = await ask<PageState>(STATE_PROBE)
  } catch (error) {
    return { failedToLoad: `it stopped responding after it had loaded (${messageOf(error)})` }
  }
  const blocked = atLoad.csp.map((text) => text.split(" blocked ")[1] ?? text)
  const known = [...atLoad.errors, ...atLoad.rejections].map((text) => text.split(" (")[0] ?? "").concat(blocked)
  const printedAtLoad = printed.filter((line) => !known.some((text) => line.includes(text)))
  const clicks = await clickThrough(Math.min(state.interactive, MAX_CLICKS), ask, readRecord)
  const { console, csp, calls } = (await readRecord().catch(() => null)) ?? NOTHING
  return {
    ...state,
    ...clicks,
    pageErrors: [...atLoad.errors, ...printedAtLoad],
    rejections: atLoad.rejections,
    consoleErrors: console,
    cspViolations: csp,
    pmrCalls: calls,
  }
}

/**
 * What the browser could not load, by the name that it has in the document. Addresses on the web are not among it: the
 * document's policy has kept them out before.
 */
function plainly(line: string): string {
  const [, address] = /^Failed to load resource: .* (\S+:\/\/\S+)$/.exec(line) ?? []
  if (!address) return line
  const name = address.startsWith("pmr-doc:") ? address : decodeURI(new URL(address).pathname.slice(1))
  return `${name} cannot be loaded; put it into the file`
}

async function clickThrough(
  count: number,
  ask: <Answer>(code: string) => Promise<Answer>,
  readRecord: () => Promise<CheckRecord | null>,
): Promise<Pick<DocRun, "clicked" | "clickErrors">> {
  const failures = async () => {
    const { errors, rejections } = (await readRecord().catch(() => null)) ?? NOTHING
    return [...errors, ...rejections]
  }
  const clickErrors: { label: string; error: string }[] = []
  let clicked = 0
  for (let index = 0; index < count; index++) {
    const before = await failures()
    const label = await ask<string | null>(`__pmrCheck.clickProbe(${index})`).catch(() => null)
    if (label === null) continue
    clicked++
    await wait(CLICK_PAUSE_MS)
    const after = await failures()
    if (after.length > before.length) clickErrors.push({ label, error: after.at(-1) || "threw" })
  }
  return { clicked, clickErrors }
}
