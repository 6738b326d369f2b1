import { beginMarkedContent, degrees, endMarkedContent, setCharacterSqueeze } from "@cantoo/pdf-lib"
import { countOf } from "../../../common/countOf.ts"
import { boxAround } from "../appearance.ts"
import { bounds, type MatchLine } from "../text/findOnPage.ts"
import { turn } from "../text/point.ts"
import { markOfLine, type PageTextLayer } from "../text/textLayer.ts"
import { type Color, toColor } from "./colors.ts"
import { drawAlong, inked, pointOf, viewOf } from "./drawing.ts"
import type { Operation } from "./operation.ts"
import type { EditedPage, PdfEditing } from "./pdfEditing.ts"
import { Refusal } from "./refusal.ts"
import type { Typeset } from "./typefaces.ts"

const otherTypeface = (name: string): string =>
  `the line is redrawn in ${name} at the original size; if the page used a different typeface, that line will not match the rest of the page.`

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

async function typeset({ typefaces }: PdfEditing, wanted: string, isSerif = false): Promise<Typeset> {
  const found = await typefaces.typeset(wanted, isSerif)
  if (found) return found
  throw new Refusal(`no typeface here has all the letters of "${wanted.slice(0, 80)}", so it can't be drawn.`)
}

export const replaceText: Operation = async (editing, edit, label) => {
  const words = edit.with ?? edit.replace ?? ""
  const hits = await editing.locate(edit)
  const find = edit.find!
  const names = new Set<string>()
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
    const rebuilt = await rebuild(editing, layer!, inSameLine(editing, page, { line, words }), { line, words })
    editing.change(page, { box: bounds([{ ...line, x0: rebuilt.start, x1: rebuilt.end }], 1), kind: "asked" })
    redrawLine(page, line, rebuilt, look)
    names.add(rebuilt.font.name.replace(/-.*/, "").replace("LiberationSans", "Liberation Sans"))
    if (edit.remove_original !== true) continue
    editing.hide(page, [])
    editing.removedHits.push({ page, find })
  }
  if (edit.remove_original === true) editing.removedWordings.push(find)
  editing.replacedWordings.push(find)
  editing.notes.push(`${label}: ${otherTypeface([...names].join(" and "))}`)
  return `replaced text in ${countOf(hits.length, "place")}`
}

/** New words in the place of those in a line, as the file had it before this call. */
export interface Replacement {
  readonly line: MatchLine
  readonly words: string
}

/** All changes of the runs that a new one touches, in the order of the text: they have to be drawn together. */
function inSameLine(editing: PdfEditing, page: EditedPage, added: Replacement): Replacement[] {
  const all = [...(editing.replacements.get(page) ?? []), added]
  editing.replacements.set(page, all)
  const together = [added]
  for (const one of together)
    together.push(
      ...all.filter(
        (other) =>
          !together.includes(other) && firstOf(other).run <= lastOf(one).run && firstOf(one).run <= lastOf(other).run,
      ),
    )
  together.sort((a, b) => firstOf(a).run - firstOf(b).run || firstOf(a).from - firstOf(b).from)
  for (const [index, one] of together.entries()) {
    const next = together[index + 1]
    if (next && firstOf(next).run === lastOf(one).run && firstOf(next).from < lastOf(one).to)
      throw new Refusal(`"${added.line.text.slice(0, 50)}" stands in words that this call has replaced already.`)
  }
  return together
}

const firstOf = ({ line }: Replacement) => line.runs[0]!
const lastOf = ({ line }: Replacement) => line.runs.at(-1)!

interface Rebuilt extends Typeset {
  readonly start: number
  readonly end: number
  /** How much narrower than usual the letters are. */
  readonly squeeze: number
}

/** Readers don't notice less. */
const NARROWEST = 0.85

/** The runs that the words stand in, with the new words in their place. Text can't move, so they have to fit. */
async function rebuild(
  editing: PdfEditing,
  { items }: PageTextLayer,
  changes: readonly Replacement[],
  { line, words }: Replacement,
): Promise<Rebuilt> {
  const first = items[firstOf(changes[0]!).run]!
  const last = items[lastOf(changes.at(-1)!).run]!
  let whole = ""
  let rest = first.str
  let done = 0
  for (const change of changes) {
    const [from, to] = [firstOf(change), lastOf(change)]
    whole += rest.slice(0, from.from - done) + change.words
    rest = items[to.run]!.str.slice(to.to)
    done = to.to
  }
  whole += rest
  // Some programs write every hyphen as one that is only seen at the end of a line.
  const { text: spaced, font } = await typeset(
    editing,
    whole.replaceAll("\u00ad", "-").replace(/\s/g, " "),
    first.isSerif,
  )
  const start = turn(first, -line.angle).x
  const end = turn(last, -line.angle).x + (last.covers ?? last.w)
  const widthOf = (content: string) => font.widthOfTextAtSize(content, first.size)
  // In justified lines, several blanks stand for each wide one.
  const text = widthOf(spaced) <= end - start ? spaced : spaced.replace(/ +/g, " ")
  const width = widthOf(text)
  const excess = width * NARROWEST - (end - start)
  if (excess > 0.5)
    throw new Refusal(
      `"${words.slice(0, 40)}" is ${Math.ceil(excess)}pt too wide for the line it sits on. A PDF cannot re-flow, so it has to fit in the space the old words occupied. Shorten it, or edit the source document and re-export.`,
    )
  return { text, font, start, end, squeeze: Math.min(1, (end - start) / width) }
}

// In points: the edges of letters are blurred into the pixels around them.
const OVERLAP = 0.75
const BLUR = 0.3

function redrawLine(
  { page }: EditedPage,
  line: MatchLine,
  { text: content, font, start, end, squeeze }: Rebuilt,
  { background, color }: { readonly background: Color; readonly color: Color },
): void {
  drawAlong(page, line.angle, () => {
    const [width, height] = [end - start + 2 * OVERLAP, line.y1 - line.y0 + 2 * BLUR]
    page.drawRectangle({ x: start - OVERLAP, y: line.y0 - BLUR, width, height, color: inked(background) })
    page.pushOperators(beginMarkedContent(markOfLine(end - start)), setCharacterSqueeze(100 * squeeze))
    page.drawText(content, { x: start, y: line.baseline, size: line.size, font, color: inked(color) })
    page.pushOperators(endMarkedContent())
  })
}
