import { type Paragraph, parsePart, type WordPart } from "./paragraphs.ts"
import { applySplices, type Splice } from "./splices.ts"

/**
 * The document part while it is edited, cut at its outermost paragraphs. An edit moves everything behind it, so what it
 * touched has to be read again; in this form that is one paragraph and not the whole document.
 */
export type Draft = readonly Stretch[]

interface Stretch {
  /** Holds the stretch from `start` to `end`. The paragraphs are places in it. */
  readonly xml: string
  readonly start: number
  readonly end: number
  readonly paragraphs: readonly Paragraph[]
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

export function draftOf(xml: string, { paragraphs }: WordPart): Draft {
  const draft: Stretch[] = []
  let at = 0
  for (const [index, { start, end }] of paragraphs.entries()) {
    if (start < at) continue
    let next = index + 1
    while ((paragraphs[next]?.start ?? end) < end) next++
    draft.push({ xml, start: at, end: start, paragraphs: [] })
    draft.push({ xml, start, end, paragraphs: paragraphs.slice(index, next) })
    at = end
  }
  return [...draft, { xml, start: at, end: xml.length, paragraphs: [] }]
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
  { stretch, nested }: Place,
  plan: (xml: string, paragraph: Paragraph) => readonly Splice[],
): Draft {
  const { xml, start, end, paragraphs } = draft[stretch]!
  const paragraph = paragraphs[nested]!
  const copies = paragraph.copies.filter((copy) => copy.start >= start && copy.end <= end)
  const splices = [paragraph, ...copies].flatMap((one) => plan(xml, one))
  const text = applySplices(xml, splices, start, end)
  return draft.with(stretch, { xml: text, start: 0, end: text.length, paragraphs: parsePart(text).paragraphs })
}

export const draftText = (draft: Draft): string => draft.map(textOf).join("")

// Markers between paragraphs are short, so what decides stands near.
const NEAR = 2000
const MARKERS = "(?:\\s|<w:(?:bookmark|comment|move|perm|proof)[^>]*>)*"
const CELL_END = new RegExp(`^${MARKERS}</w:(?:tc|txbxContent|sdtContent)>`)
const TEXT_END = new RegExp(`^${MARKERS}(?:</w:(?:tc|txbxContent|body)>|<w:sectPr[\\s>])`)
const PARAGRAPH_BEFORE = new RegExp(`(?:</w:p>|<w:p(?:\\s[^>]*)?/>)${MARKERS}$`)

/** Whether the paragraph is the one that a table cell or text box must end with. Word calls a file without it damaged. */
export const isRequired = (draft: Draft, place: Place): boolean =>
  CELL_END.test(textAfter(draft, place)) && !PARAGRAPH_BEFORE.test(textBefore(draft, place))

/** Whether nothing follows the paragraph in its cell, its text box or the document. */
export const isLast = (draft: Draft, place: Place): boolean => TEXT_END.test(textAfter(draft, place))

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
