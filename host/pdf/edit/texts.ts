import { degrees } from "@cantoo/pdf-lib"
import { countOf } from "../../../common/countOf.ts"
import { boxAround } from "../appearance.ts"
import { bounds, type MatchLine } from "../text/findOnPage.ts"
import { turn } from "../text/point.ts"
import type { PageTextLayer } from "../text/textLayer.ts"
import { type Color, toColor } from "./colors.ts"
import { drawAlong, inked, pointOf, viewOf } from "./drawing.ts"
import type { Operation } from "./operation.ts"
import type { EditedPage, PdfEditing } from "./pdfEditing.ts"
import { Refusal } from "./refusal.ts"
import type { Typeset } from "./typefaces.ts"

const OTHER_TYPEFACE =
  "the line is redrawn in Helvetica at the original size; if the page used a different typeface, that line will not match the rest of the page."

const FROM_EDGE = 40
const RIGHT_MARGIN = 20
const LINE_HEIGHT = 1.25

/** New text, upright for whoever reads the page. */
export const text: Operation = async (editing, edit) => {
  const edited = editing.pageAt(edit.page, `\`page\` must be between 1 and ${editing.pages.length}.`)
  const { page } = edited
  if (!edit.text?.trim()) throw new Refusal("`text` must not be empty.")
  const { text: drawn, font } = await typeset(editing, edit.text)
  const color = inked(toColor(edit.color, "black"))
  const { width, height, toPage, fromPage } = viewOf(page)
  const place = pointOf(edit.at) ?? toPage({ x: FROM_EDGE, y: height - FROM_EDGE })
  const size = edit.size && edit.size > 0 ? edit.size : 11
  page.drawText(drawn, {
    ...place,
    size,
    color,
    font,
    rotate: degrees(page.getRotation().angle),
    maxWidth: edit.max_width || width - fromPage(place).x - RIGHT_MARGIN,
    lineHeight: LINE_HEIGHT * size,
  })
  // It may stand on what was there, from its first line on.
  const corners = [place, toPage({ x: width, y: 0 }), toPage({ x: fromPage(place).x, y: fromPage(place).y + size })]
  editing.change(edited, { box: boxAround(corners.flatMap(({ x, y }) => [x, y])), kind: "asked" })
  return `text on page ${edit.page}`
}

async function typeset({ typefaces }: PdfEditing, wanted: string): Promise<Typeset> {
  const found = await typefaces.typeset(wanted)
  if (found) return found
  throw new Refusal(`no typeface here has all the letters of "${wanted.slice(0, 80)}", so it can't be drawn.`)
}

export const replaceText: Operation = async (editing, edit, label) => {
  const words = edit.with ?? edit.replace ?? ""
  const hits = await editing.locate(edit)
  const find = edit.find!
  const look = { background: toColor(edit.background, "white"), color: toColor(edit.color, "black") }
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
    const rebuilt = await rebuild(editing, layer!, line, words)
    editing.change(page, { box: bounds([{ ...line, x0: rebuilt.start, x1: rebuilt.end }], 1), kind: "asked" })
    redrawLine(page, line, rebuilt, look)
    if (edit.remove_original !== true) continue
    editing.hide(page, [])
    editing.removedHits.push({ page, find })
  }
  if (edit.remove_original === true) editing.removedWordings.push(find)
  editing.replacedWordings.push(find)
  editing.notes.push(`${label}: ${OTHER_TYPEFACE}`)
  return `replaced text in ${countOf(hits.length, "place")}`
}

interface Rebuilt extends Typeset {
  readonly start: number
  readonly end: number
}

/** The runs that the words stand in, with the new words in their place. Text can't move, so they have to fit. */
async function rebuild(
  editing: PdfEditing,
  { items }: PageTextLayer,
  line: MatchLine,
  words: string,
): Promise<Rebuilt> {
  const firstSlice = line.runs[0]!
  const lastSlice = line.runs.at(-1)!
  const first = items[firstSlice.run]!
  const last = items[lastSlice.run]!
  const whole = first.str.slice(0, firstSlice.from) + words + last.str.slice(lastSlice.to)
  // Some programs write every hyphen as one that is only seen at the end of a line.
  const { text, font } = await typeset(editing, whole.replaceAll("\u00ad", "-").replace(/\s/g, " "))
  const start = turn(first, -line.angle).x
  const end = turn(last, -line.angle).x + last.w
  const width = (content: string) => font.widthOfTextAtSize(content, first.size)
  const excess = width(text) - (end - start)
  if (excess > 0.5) {
    const { text: alone } = await typeset(editing, words)
    const overshoot = Math.ceil(Math.max(width(alone) - (line.x1 - line.x0), excess))
    throw new Refusal(
      `"${words.slice(0, 40)}" is ${overshoot}pt too wide for the line it sits on. A PDF cannot re-flow, so it has to fit in the space the old words occupied. Shorten it, or edit the source document and re-export.`,
    )
  }
  return { text, font, start, end }
}

// In points: the edges of letters are blurred into the pixels around them.
const OVERLAP = 0.75
const BLUR = 0.3

function redrawLine(
  { page }: EditedPage,
  line: MatchLine,
  { text: content, font, start, end }: Rebuilt,
  { background, color }: { readonly background: Color; readonly color: Color },
): void {
  drawAlong(page, line.angle, () => {
    const [width, height] = [end - start + 2 * OVERLAP, line.y1 - line.y0 + 2 * BLUR]
    page.drawRectangle({ x: start - OVERLAP, y: line.y0 - BLUR, width, height, color: inked(background) })
    page.drawText(content, { x: start, y: line.baseline, size: line.size, font, color: inked(color) })
  })
}
