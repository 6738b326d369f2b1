import type { PDFPage } from "@cantoo/pdf-lib"
import type { PDFiumPage } from "@hyzyla/pdfium"
import type { Box } from "../appearance.ts"
import { loadPdfium } from "../pdfium.ts"
import { engineOf } from "../text/engine.ts"
import { viewOf } from "./drawing.ts"
import type { PdfEditing } from "./pdfEditing.ts"

/** A part of a page that may look otherwise now. */
export interface ChangedPart {
  readonly box: Box
  /** It was to be changed, it was only to be written anew, or viewers draw something of their own there. */
  readonly kind: "asked" | "rewritten" | "adorned"
}

/**
 * Compares the pages that were worked on with how they looked before, and throws when one has lost something that nobody
 * asked to change. Files of other programs are built in many ways, and not all of them can be kept.
 */
export async function refuseLosses(editing: PdfEditing, edited: Uint8Array): Promise<void> {
  const pages = [...editing.changed].filter(([page]) => editing.pages.includes(page) && !editing.redacted.has(page))
  if (pages.length === 0) return
  const drawing = await (await loadPdfium()).loadDocument(edited)
  try {
    for (const [page, parts] of pages) {
      const number = editing.numberOf(page)
      // Where nothing was drawn over, only whole lines and pictures can be missing.
      const scale = parts.length > 0 ? 1 : 0.5
      const [old, edited] = [await page.source.drawingOf(page.number), drawing.getPage(number - 1)]
      turnLike(edited, old)
      const [before, after] = [await pictureOf(old, scale), await pictureOf(edited, scale)]
      if (hasLost(before, after, parts.map(partInPicture(page.page, before.width))))
        throw new Error(
          `Page ${number} would no longer show all that it showed before, so nothing was changed. It is built in a way that this edit can't keep.`,
        )
    }
  } finally {
    drawing.destroy()
  }
}

function turnLike(model: PDFiumPage, page: PDFiumPage): void {
  const { module, pageIdx } = engineOf(model)
  module._FPDFPage_SetRotation(engineOf(page).pageIdx, module._FPDFPage_GetRotation(pageIdx))
}

interface Picture {
  readonly width: number
  readonly height: number
  /** From 0 for black to 255 for white. */
  readonly data: Uint8Array
}

const MAX_PIXELS = 4_000_000

/** At a scale of 1 with a pixel for each point. */
function pictureOf(page: PDFiumPage, wanted: number): Promise<Picture> {
  const { originalWidth, originalHeight } = page.getOriginalSize()
  const scale = Math.min(wanted, Math.sqrt(MAX_PIXELS / (originalWidth * originalHeight)))
  return page.render({ scale, render: "bitmap", colorSpace: "Gray", renderFormFields: true })
}

interface Area extends Pick<ChangedPart, "kind"> {
  readonly left: number
  readonly top: number
  readonly right: number
  readonly bottom: number
}

const partInPicture =
  (page: PDFPage, width: number) =>
  ({ box: [left, bottom, right, top], kind }: ChangedPart): Area => {
    const view = viewOf(page)
    const scale = width / view.width
    const corners = [view.fromPage({ x: left, y: bottom }), view.fromPage({ x: right, y: top })]
    const xs = corners.map(({ x }) => x * scale)
    const ys = corners.map(({ y }) => (view.height - y) * scale)
    return {
      left: Math.floor(Math.min(...xs)),
      right: Math.ceil(Math.max(...xs)),
      top: Math.floor(Math.min(...ys)),
      bottom: Math.ceil(Math.max(...ys)),
      kind,
    }
  }

const INK = 160
const PAPER = 225
/** Single pixels change where edges meet others. */
const FEW = 12
/** Between the frame of a field and its answer. */
const FRAME = 3

function hasLost(before: Picture, after: Picture, areas: readonly Area[]): boolean {
  const { width, height, data } = before
  if (after.width !== width || after.height !== height) return true
  const isOpen = new Uint8Array(width * height).fill(1)
  for (const { left, top, right, bottom } of areas)
    for (let y = Math.max(0, top - 1); y < Math.min(height, bottom + 1); y++)
      isOpen.fill(0, y * width + Math.max(0, left - 1), y * width + Math.min(width, right + 1))
  let lost = 0
  for (let y = 1; y < height - 1; y++)
    for (let x = 1; x < width - 1; x++) {
      const at = y * width + x
      if (data[at]! <= INK && isOpen[at] === 1 && isPaper(after, at)) lost++
    }
  if (lost > FEW) return true
  const asked = areas.filter(({ kind }) => kind === "asked")
  const rewritten = areas.filter((area) => area.kind === "rewritten" && !asked.some((other) => holds(other, area)))
  return rewritten.some((area) => inkIn(before, area) > FEW && inkIn(after, area) === 0)
}

const holds = (outer: Area, inner: Area): boolean =>
  outer.left <= inner.left && outer.right >= inner.right && outer.top <= inner.top && outer.bottom >= inner.bottom

/** Whether there is nothing on and around a pixel. */
function isPaper({ data, width }: Picture, at: number): boolean {
  for (const row of [at - width, at, at + width])
    for (let one = row - 1; one <= row + 1; one++) if (data[one]! < PAPER) return false
  return true
}

function inkIn({ width, height, data }: Picture, { left, top, right, bottom }: Area): number {
  let ink = 0
  for (let y = Math.max(0, top + FRAME); y < Math.min(height, bottom - FRAME); y++)
    for (let x = Math.max(0, left + FRAME); x < Math.min(width, right - FRAME); x++)
      if (data[y * width + x]! <= INK) ink++
  return ink
}
