import { promisify } from "node:util"
import { deflate } from "node:zlib"
import { type PDFDocument, PDFName, type PDFPage } from "@cantoo/pdf-lib"
import type { PDFiumPage } from "@hyzyla/pdfium"
import { loadPdfium } from "../pdfium.ts"
import { PageGlyphs } from "../text/glyphs.ts"
import type { PlacedSlice } from "../text/placeSlices.ts"
import type { Point } from "../text/point.ts"
import type { PageTextLayer } from "../text/textLayer.ts"
import { boxesInPicture, stillVisible } from "./blackBoxes.ts"
import { forgetPages } from "./forgetPages.ts"
import { losesText } from "./lostText.ts"
import { BLACK, paintBox } from "./paintBox.ts"
import type { EditedFacts, VisibleWords } from "./verify.ts"

const DPI = 200
const POINTS_PER_INCH = 72
const MAX_PIXELS = 50_000_000

export interface RedactedPage {
  readonly number: number
  readonly page: PDFPage
  readonly layer: PageTextLayer
  readonly hidden: readonly PlacedSlice[]
}

/**
 * Makes pages pictures of themselves, as `drawn` shows them: the same document, saved. What they were made of is referred
 * to by nothing afterwards. Answers those of the wordings that the pictures still show, the pages that were pictures
 * before, and what was blackened.
 */
export async function flattenPagesToImages(
  document: PDFDocument,
  pages: readonly RedactedPage[],
  drawn: Uint8Array,
  wordings: readonly string[],
): Promise<Pick<EditedFacts, "visibleWords" | "redactedScans" | "bars">> {
  const drawing = await (await loadPdfium()).loadDocument(drawn)
  const visibleWords: VisibleWords[] = []
  const redactedScans: number[] = []
  const bars = new Map<number, Point[][]>()
  try {
    forgetPages(
      document,
      pages.map(({ page }) => page),
    )
    for (const { number, page, layer, hidden } of pages) {
      using glyphs = new PageGlyphs(drawing.getPage(number - 1))
      for (const wording of stillVisible(wordings, hidden, layer, glyphs)) visibleWords.push({ wording, page: number })
      if (glyphs.isPicture()) redactedScans.push(number)
      const boxes = boxesInPicture(hidden, glyphs)
      bars.set(number, boxes)
      await becomePicture(document, page, drawing.getPage(number - 1), boxes)
      if (losesText(drawing, number, hidden))
        throw new Error(
          `Page ${number} uses a typeface that is not in the file, so it can't be redacted without losing text.`,
        )
    }
    return { visibleWords, redactedScans, bars }
  } finally {
    drawing.destroy()
  }
}

async function becomePicture(document: PDFDocument, page: PDFPage, drawn: PDFiumPage, boxes: Point[][]): Promise<void> {
  const { context } = document
  // As a reader sees the page: cropped and turned.
  const { originalWidth: width, originalHeight: height } = drawn.getOriginalSize()
  const scale = Math.min(DPI / POINTS_PER_INCH, Math.sqrt(MAX_PIXELS / (width * height)))
  const bitmap = await drawn.render({ scale, render: "bitmap", renderFormFields: true })
  for (const box of boxes) paintBox(bitmap, box, BLACK)
  const { colorSpace, samples } = withoutAlpha(bitmap.data)
  const picture = context.stream(await promisify(deflate)(samples), {
    Type: "XObject",
    Subtype: "Image",
    Width: bitmap.width,
    Height: bitmap.height,
    ColorSpace: colorSpace,
    BitsPerComponent: 8,
    Filter: "FlateDecode",
  })
  const { node } = page
  const kept = [PDFName.Type, PDFName.Parent, PDFName.of("UserUnit")]
  for (const key of node.keys()) if (!kept.includes(key)) node.delete(key)
  // A page takes what it doesn't say itself from the tree above it.
  for (const box of [PDFName.MediaBox, PDFName.CropBox]) node.set(box, context.obj([0, 0, width, height]))
  node.set(PDFName.of("Rotate"), context.obj(0))
  node.set(PDFName.Resources, context.obj({ XObject: { Page: context.register(picture) } }))
  const content = context.stream(`q ${width} 0 0 ${height} 0 0 cm /Page Do Q`)
  node.set(PDFName.Contents, context.register(content))
}

/** Pages are opaque, and most have no colours. */
function withoutAlpha(rgba: Uint8Array): { colorSpace: "DeviceRGB" | "DeviceGray"; samples: Uint8Array } {
  const count = rgba.length / 4
  let isGray = true
  for (let at = 0; at < rgba.length && isGray; at += 4) isGray = rgba[at] === rgba[at + 1] && rgba[at] === rgba[at + 2]
  const channels = isGray ? 1 : 3
  const samples = new Uint8Array(count * channels)
  for (let from = 0, to = 0; from < rgba.length; from += 4)
    for (let channel = 0; channel < channels; channel++) samples[to++] = rgba[from + channel]!
  return { colorSpace: isGray ? "DeviceGray" : "DeviceRGB", samples }
}
