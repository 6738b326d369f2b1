import { type Paragraph, parsePart, type WordPart } from "./paragraphs.ts"
import { applySplices, type Splice } from "./splices.ts"
import type { Unit } from "./units.ts"

/**
 * A part while it is edited, cut at its outermost paragraphs, or the controls around them. An edit moves everything
 * behind it, so what it touched has to be read again; in this form that is one paragraph and not the whole document.
 */
export type Draft = readonly Stretch[]

interface Stretch {
  /** Holds the stretch from `start` to `end`. The paragraphs are places in it. */
  readonly xml: string
  readonly start: number
  readonly end: number
  readonly paragraphs: readonly Paragraph[]
  readonly units: readonly Unit[]
}

/** A paragraph of the draft as it now is. */
export interface Place {
  readonly stretch: number
  /** Its place within the stretch. */
  readonly nested: number
  readonly paragraph: Paragraph
  /** Among all paragraphs. */
  readonly index: number
}

export function draftOf(xml: string, { paragraphs, units }: WordPart): Draft {
  const draft: Stretch[] = []
  const controls = units.filter(({ kind }) => kind === "control")
  let control = 0
  let unit = 0
  let at = 0
  for (const [index, paragraph] of paragraphs.entries()) {
    if (paragraph.start < at) continue
    while ((controls[control]?.end ?? Infinity) <= paragraph.start) control++
    const around = controls[control]
    const { start, end } = around && around.start < paragraph.start ? around : paragraph
    let next = index + 1
    while ((paragraphs[next]?.start ?? end) < end) next++
    while ((units[unit]?.start ?? start) < start) unit++
    const from = unit
    while ((units[unit]?.start ?? end) < end) unit++
    const none = { xml, paragraphs: [], units: [] }
    draft.push({ ...none, start: at, end: start })
    draft.push({ xml, start, end, paragraphs: paragraphs.slice(index, next), units: units.slice(from, unit) })
    at = end
  }
  return [...draft, { xml, start: at, end: xml.length, paragraphs: [], units: [] }]
}

export function placesOf(draft: Draft): Place[] {
  const places: Place[] = []
  for (const [stretch, { paragraphs }] of draft.entries())
    for (const [nested, paragraph] of paragraphs.entries())
      places.push({ stretch, nested, paragraph, index: places.length })
  return places
}

/** With changes around one paragraph, which are planned on the markup that its own places count in. */
export function changed(
  draft: Draft,
  { stretch, nested }: Pick<Place, "stretch" | "nested">,
  plan: (xml: string, paragraph: Paragraph, units: readonly Unit[]) => readonly Splice[],
): Draft {
  const { xml, start, end, paragraphs, units } = draft[stretch]!
  const paragraph = paragraphs[nested]!
  const copies = paragraph.copies.filter((copy) => copy.start >= start && copy.end <= end)
  const splices = [paragraph, ...copies].flatMap((one) => plan(xml, one, unitsAt(one, units)))
  if (splices.length === 0) return draft
  const text = applySplices(xml, splices, start, end)
  const read = parsePart(text)
  const added = read.paragraphs.length - paragraphs.length
  // Read alone, the stretch doesn't tell in which table cells it stands. A new paragraph is in that of the edited one.
  const placed = read.paragraphs.map((one, index) => {
    const { cell, isCovered } = paragraphs[index < nested ? index : Math.max(nested, index - added)]!
    return { ...one, cell, isCovered }
  })
  return draft.with(stretch, { xml: text, start: 0, end: text.length, paragraphs: placed, units: read.units })
}

const unitsAt = ({ start, end }: Paragraph, units: readonly Unit[]): readonly Unit[] =>
  units.filter((unit) => unit.start < end && unit.end > start)

export const draftText = (draft: Draft): string => draft.map(textOf).join("")

// Markers between paragraphs are short, so what decides stands near.
const NEAR = 2000
const MARKERS = "(?:\\s|<w:(?:bookmark|comment|move|perm|proof)[^>]*>)*"
const ONLY_MARKERS = new RegExp(`^${MARKERS}$`)
const CELL_END = new RegExp(`^${MARKERS}</w:(?:tc|txbxContent|sdtContent)>`)
const TEXT_END = new RegExp(`^${MARKERS}(?:</w:(?:tc|txbxContent|body)>|<w:sectPr[\\s>])`)
const PARAGRAPH_BEFORE = new RegExp(`(?:</w:p>|<w:p(?:\\s[^>]*)?/>)${MARKERS}$`)

/** Whether the paragraph is the one that a table cell or text box must end with. Word calls a file without it damaged. */
export const isRequired = (draft: Draft, place: Place): boolean =>
  CELL_END.test(textAfter(draft, place)) && !PARAGRAPH_BEFORE.test(textBefore(draft, place))

/** Whether nothing follows the paragraph in its cell, its text box or the document. */
export const isLast = (draft: Draft, place: Place): boolean => TEXT_END.test(textAfter(draft, place))

/** Whether one paragraph follows the other at once, and both have room for more. */
export function areBeside(draft: Draft, first: Place | undefined, second: Place | undefined): boolean {
  if (!first || !second || first.paragraph.selfClosed || second.paragraph.selfClosed) return false
  const between = draft.slice(first.stretch, second.stretch + 1).map(({ xml, start, end }, index, { length }) => {
    const from = index === 0 ? first.paragraph.end : start
    const to = index === length - 1 ? second.paragraph.start : end
    return from <= to ? xml.slice(from, to) : "within"
  })
  return ONLY_MARKERS.test(between.join(""))
}

function textBefore(draft: Draft, { stretch, paragraph }: Place): string {
  const { xml, start } = draft[stretch]!
  let text = xml.slice(start, paragraph.start)
  for (let at = stretch - 1; at >= 0 && text.length < NEAR; at--) text = textOf(draft[at]!) + text
  return text.slice(-NEAR)
}

function textAfter(draft: Draft, { stretch, paragraph }: Place): string {
  const { xml, end } = draft[stretch]!
  let text = xml.slice(paragraph.end, end)
  for (let at = stretch + 1; at < draft.length && text.length < NEAR; at++) text += textOf(draft[at]!)
  return text.slice(0, NEAR)
}

const textOf = ({ xml, start, end }: Stretch): string => xml.slice(start, end)
