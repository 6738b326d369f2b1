import { degrees, type PDFFont } from "@cantoo/pdf-lib"
import { countOf } from "../../../common/countOf.ts"
import type { MatchLine } from "../text/findOnPage.ts"
import { asciiFold } from "../text/helvetica.ts"
import { turn } from "../text/point.ts"
import type { PageTextLayer } from "../text/textLayer.ts"
import { type Color, toColor } from "./colors.ts"
import { drawAlong, inked, pointOf, viewOf } from "./drawing.ts"
import type { Operation } from "./operation.ts"
import type { EditedPage } from "./pdfEditing.ts"
import { Refusal } from "./refusal.ts"

const FOLDED = "some characters were replaced with plain ASCII (the built-in font has no glyph for them)."
const OTHER_TYPEFACE =
  "the line is redrawn in Helvetica at the original size; if the page used a different typeface, that line will not match the rest of the page."

const FROM_EDGE = 40
const RIGHT_MARGIN = 20
const LINE_HEIGHT = 1.25

/** New text, upright for whoever reads the page. */
export const text: Operation = async (editing, edit, label) => {
  const page = editing.pageAt(edit.page, `\`page\` must be between 1 and ${editing.pages.length}.`).page
  const folded = asciiFold(edit.text ?? "")
  if (!folded.text.trim()) throw new Refusal("`text` must not be empty.")
  const color = inked(toColor(edit.color, "black"))
  const { width, height, toPage, fromPage } = viewOf(page)
  const place = pointOf(edit.at) ?? toPage({ x: FROM_EDGE, y: height - FROM_EDGE })
  const size = edit.size && edit.size > 0 ? edit.size : 11
  page.drawText(drawable(folded.text), {
    ...place,
    size,
    color,
    font: await editing.helvetica(),
    rotate: degrees(page.getRotation().angle),
    maxWidth: edit.max_width || width - fromPage(place).x - RIGHT_MARGIN,
    lineHeight: LINE_HEIGHT * size,
  })
  if (folded.changed) editing.notes.push(`${label}: ${FOLDED}`)
  return `text on page ${edit.page}`
}

/** The font has no control characters. */
const drawable = (folded: string): string => folded.replace(/[^\n\r\t\x20-\x7e\xa0-\xff]/g, "")

export const replaceText: Operation = async (editing, edit, label) => {
  const words = asciiFold(edit.with ?? edit.replace ?? "")
  if (words.changed) editing.notes.push(`${label}: ${FOLDED}`)
  const hits = await editing.locate(edit)
  const find = edit.find!
  const look = { background: toColor(edit.background, "white"), color: toColor(edit.color, "black") }
  const font = await editing.helvetica()
  for (const { page, lines } of hits) {
    const [line] = lines
    if (!line || lines.length > 1)
      throw new Refusal(
        `"${find.slice(0, 50)}" runs across ${lines.length} lines on page ${editing.numberOf(page)}. A PDF has no reflow, so only a run on ONE line can be replaced. Edit the source document and re-export if the text has to change properly.`,
      )
    const [layer] = await editing.layersOf([page])
    const pieces = line.runs.length
    if (pieces === 0)
      throw new Refusal("the text could not be located precisely enough to replace. Use redact to remove it instead.")
    if (pieces > 2)
      throw new Refusal(
        `"${find.slice(0, 50)}" spans ${pieces} separately-positioned pieces of text on page ${editing.numberOf(page)}, which cannot be rewritten as one. Quote a shorter phrase inside a single run, or use redact.`,
      )
    redrawLine(page, line, rebuild(layer!, line, drawable(words.text), font), look, font)
    if (edit.remove_original !== true) continue
    editing.hide(page, [])
    editing.removedHits.push({ page, find })
  }
  if (edit.remove_original === true) editing.removedWordings.push(find)
  editing.replacedWordings.push(find)
  editing.notes.push(`${label}: ${OTHER_TYPEFACE}`)
  return `replaced text in ${countOf(hits.length, "place")}`
}

interface Rebuilt {
  readonly text: string
  readonly start: number
  readonly end: number
}

/** The runs that the words stand in, with the new words in their place. Text can't move, so they have to fit. */
function rebuild({ items }: PageTextLayer, line: MatchLine, words: string, font: PDFFont): Rebuilt {
  const firstSlice = line.runs[0]!
  const lastSlice = line.runs.at(-1)!
  const first = items[firstSlice.run]!
  const last = items[lastSlice.run]!
  const text =
    drawable(asciiFold(first.str.slice(0, firstSlice.from)).text) +
    words +
    drawable(asciiFold(last.str.slice(lastSlice.to)).text)
  const start = turn(first, -line.angle).x
  const end = turn(last, -line.angle).x + last.w
  const width = (content: string) => font.widthOfTextAtSize(content, first.size)
  const excess = width(text) - (end - start)
  if (excess > 0.5) {
    const overshoot = Math.ceil(Math.max(width(words) - (line.x1 - line.x0), excess))
    throw new Refusal(
      `"${words.slice(0, 40)}" is ${overshoot}pt too wide for the line it sits on. A PDF cannot re-flow, so it has to fit in the space the old words occupied. Shorten it, or edit the source document and re-export.`,
    )
  }
  return { text, start, end }
}

const OVERLAP = 0.75

function redrawLine(
  { page }: EditedPage,
  line: MatchLine,
  { text: content, start, end }: Rebuilt,
  { background, color }: { readonly background: Color; readonly color: Color },
  font: PDFFont,
): void {
  drawAlong(page, line.angle, () => {
    const box = { x: start - OVERLAP, y: line.y0, width: end - start + 2 * OVERLAP, height: line.y1 - line.y0 }
    page.drawRectangle({ ...box, color: inked(background) })
    page.drawText(content, { x: start, y: line.baseline, size: line.size, font, color: inked(color) })
  })
}
