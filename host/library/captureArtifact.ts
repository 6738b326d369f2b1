import { setTimeout as wait } from "node:timers/promises"
import type { ArtifactCaptureOptions } from "../../common/bridge/docHost.ts"
import { isHarmless } from "../../common/documents/checkRecord.ts"
import { messageOf } from "../../common/failure.ts"
import type { BrowserShot } from "../../common/records/tools.ts"
import type { HiddenPages } from "../shell/shell.ts"
import { withTimeLimit } from "../timeLimit.ts"
import { loadDocument, type PageWindow, settle, withHiddenPage } from "./hiddenDocument.ts"
import type { MemoryDocuments } from "./memoryDocuments.ts"
import { MAX_CODE_CHARS, reactPage } from "./reactPage.ts"

/** What the chat shows behind a component, and behind a page without a colour of its own. */
const SHEET = "#111318"
const PAGE_BACKGROUND = "#ffffff"
/** The frame beside the chat, which scrolls. */
const FRAME_HEIGHT = 800
const MAX_H = 2_400
const SETTLE_TIMEOUT_MS = 6_000
const PAINT_MS = 140
const CAPTURE_TIMEOUT_MS = 12_000
const MAX_ERRORS = 6
const MAX_ERROR_CHARS = 300

/** A page with a root builds itself, and there is nothing to see before something stands in it. */
const HEIGHT = `(() => {
  const root = document.getElementById("root") ?? document.body
  const isDrawn = root?.firstElementChild || document.getElementById("pmr-error")?.offsetHeight
  return isDrawn ? (document.scrollingElement ?? document.documentElement).scrollHeight : 0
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
    const background = options.kind === "html" ? PAGE_BACKGROUND : SHEET
    return await memDocs.lend("cap-", html, (url) => capture(hidden, url, { width, height: FRAME_HEIGHT, background }))
  } catch (error) {
    return { ok: false, error: messageOf(error) }
  }
}

async function pageOf({ kind, source, data }: Partial<ArtifactCaptureOptions>): Promise<string> {
  if (typeof source !== "string" || !source) throw new Error("No artifact source to render.")
  if (source.length > MAX_CODE_CHARS) throw new Error("Artifact source is too large to render.")
  return kind === "html" ? source : reactPage(source, data)
}

function capture(hidden: HiddenPages, url: string, frame: PageWindow): Promise<BrowserShot> {
  return withHiddenPage(hidden, frame, async (page) => {
    const errors: string[] = []
    page.onConsole((level, text) => {
      if (level === "error" && !isHarmless(text)) errors.push(text.split("\n")[0]!.slice(0, MAX_ERROR_CHARS))
    })
    await loadDocument(page, url)
    const { last } = await settle(page, HEIGHT, SETTLE_TIMEOUT_MS)
    const whole = Math.max(last, frame.height)
    const height = Math.min(MAX_H, whole)
    await wait(PAINT_MS)
    const picture = page.capture({ pageHeight: height })
    const { png, empty } = await withTimeLimit(picture, CAPTURE_TIMEOUT_MS, "capture timed out")
    if (empty) throw new Error("The render produced an empty image.")
    const dataUrl = `data:image/png;base64,${Buffer.from(png).toString("base64")}`
    const { width } = frame
    return { ok: true, dataUrl, width, height, truncated: whole > MAX_H, errors: errors.slice(0, MAX_ERRORS) }
  })
}
