import { setTimeout as wait } from "node:timers/promises"
import type { ArtifactCaptureOptions } from "../../common/bridge/docHost.ts"
import { messageOf } from "../../common/failure.ts"
import type { BrowserShot } from "../../common/records/tools.ts"
import type { HiddenPages } from "../shell/shell.ts"
import { withTimeLimit } from "../timeLimit.ts"
import { loadDocument, settle, withHiddenPage } from "./hiddenDocument.ts"
import type { MemoryDocuments } from "./memoryDocuments.ts"
import { MAX_CODE_CHARS, reactPage } from "./reactPage.ts"

const BACKGROUND = "#0b0c10"
const FIRST_HEIGHT = 1_000
const MIN_HEIGHT = 120
const MAX_H = 2_400
/** For an artifact that never tells its height. */
const UNKNOWN_HEIGHT = 800
const SETTLE_TIMEOUT_MS = 6_000
const PAINT_MS = 140
const CAPTURE_TIMEOUT_MS = 12_000

/** A page with a root builds itself, and there is nothing to see before something stands in it. */
const PAGE_HEIGHT = `(() => {
  const { documentElement: page, body } = document
  const root = document.getElementById("root") ?? body
  return root?.firstElementChild ? Math.max(page.scrollHeight, body.scrollHeight, root.scrollHeight) : 0
})()`
/** The chat makes a component's frame as high as its content; there is none before the component is mounted. */
const COMPONENT_HEIGHT = `(() => {
  const [root, failure] = ["root", "pmr-error"].map((id) => document.getElementById(id))
  return root?.firstElementChild || failure?.offsetHeight ? root.scrollHeight + failure.offsetHeight : 0
})()`

/** Draws an artifact as the chat shows it, so that the model sees what it has written. Never rejects. */
export async function captureArtifact(
  hidden: HiddenPages,
  memDocs: Pick<MemoryDocuments, "lend">,
  options: Partial<ArtifactCaptureOptions>,
): Promise<BrowserShot> {
  try {
    const width = Math.min(1600, Math.max(320, Math.round(Number(options.width) || 900)))
    const html = await pageOf(options)
    const heightCode = options.kind === "html" ? PAGE_HEIGHT : COMPONENT_HEIGHT
    return await memDocs.lend("cap-", html, (url) => capture(hidden, url, width, heightCode))
  } catch (error) {
    return { ok: false, error: messageOf(error) }
  }
}

async function pageOf({ kind, source, data }: Partial<ArtifactCaptureOptions>): Promise<string> {
  if (typeof source !== "string" || !source) throw new Error("No artifact source to render.")
  if (source.length > MAX_CODE_CHARS) throw new Error("Artifact source is too large to render.")
  return kind === "html" ? source : reactPage(source, data)
}

function capture(hidden: HiddenPages, url: string, width: number, heightCode: string): Promise<BrowserShot> {
  return withHiddenPage(hidden, { width, height: FIRST_HEIGHT, background: BACKGROUND }, async (page) => {
    await loadDocument(page, url)
    const { settled, last } = await settle(page, heightCode, SETTLE_TIMEOUT_MS)
    const whole = settled ?? (last || UNKNOWN_HEIGHT)
    const height = Math.min(MAX_H, Math.max(MIN_HEIGHT, whole))
    await page.setContentSize(width, height)
    await wait(PAINT_MS)
    const { png, empty } = await withTimeLimit(page.capture(), CAPTURE_TIMEOUT_MS, "capture timed out")
    if (empty) throw new Error("The render produced an empty image.")
    const dataUrl = `data:image/png;base64,${Buffer.from(png).toString("base64")}`
    return { ok: true, dataUrl, width, height, truncated: whole > MAX_H }
  })
}
