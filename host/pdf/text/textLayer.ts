import type { PDFDocumentProxy } from "pdfjs-dist"
import type { TextContent, TextItem, TextMarkedContent } from "pdfjs-dist/types/src/display/api"
import { type FoldedText, foldText } from "./foldText.ts"
import { turn } from "./point.ts"
import { placeInMark, type ReplacedPlace } from "./replacementMark.ts"
import { CAP_HEIGHT, DESCENT, type PdfTextRun } from "./textRun.ts"
import { touchingRuns } from "./touchingRuns.ts"

export interface PageTextLayer {
  /** Whether the page could be read at all. One that could not has no text either. */
  readonly isReadable: boolean
  readonly items: readonly PdfTextRun[]
  /** The runs, each with a line feed or a blank behind it. */
  readonly raw: string
  /** Where each run begins in `raw`. */
  readonly starts: readonly number[]
  /** `raw` with single blanks. */
  readonly normRaw: string
  /** What wording is looked for in: the text, and the same with words put together that the page has in pieces. */
  readonly readings: readonly FoldedText[]
}

const NO_TRANSFORM = [12, 0, 0, 12, 0, 0]

/** The text of a page; nothing when it can't be read. */
export async function readRuns(document: PDFDocumentProxy, pageNumber: number): Promise<PdfTextRun[] | undefined> {
  const page = await document.getPage(pageNumber).catch(() => undefined)
  const content = await page
    ?.getTextContent({ disableNormalization: true, includeMarkedContent: true })
    .catch(() => page.getTextContent({ includeMarkedContent: true }))
    .catch(() => undefined)
  return content && runsOf(content)
}

export function runsOf(content: TextContent): PdfTextRun[] {
  const runs: PdfTextRun[] = []
  let replaced: { readonly first: number; readonly place: ReplacedPlace } | undefined
  for (const item of content.items) {
    if (!("str" in item)) {
      const place = placeInMark((item as TextMarkedContent & { readonly tag?: string | null }).tag ?? "")
      if (place) replaced = { first: runs.length, place }
      else if (replaced) {
        runs.push(newWords(runs.splice(replaced.first), replaced.place))
        replaced = undefined
      }
      continue
    }
    const [a, b, , d, x, y] = (item.transform ?? NO_TRANSFORM) as number[]
    if (content.styles[item.fontName]?.vertical) {
      runs.push(downwards(item, Math.hypot(a ?? 0, b ?? 0)))
      continue
    }
    runs.push({
      str: item.str ?? "",
      x: x ?? 0,
      y: y ?? 0,
      w: item.width || 0,
      size: Math.abs(item.height || d || 12),
      angle: directionOf(a ?? 1, b ?? 0),
      endsLine: item.hasEOL,
      font: item.fontName,
      ...(content.styles[item.fontName]?.fontFamily === "serif" && { isSerif: true }),
      ...(content.styles[item.fontName]?.fontFamily === "monospace" && { isMonospaced: true }),
    })
  }
  return runs
}

/** They may be none. The reader also takes the room between them and what stands before for a blank. */
function newWords(pieces: readonly PdfTextRun[], place: ReplacedPlace): PdfTextRun {
  const str = pieces.map((piece) => piece.str).join("")
  const { x, y, width: w, size, angle } = place
  return { str: str.trim(), x, y, w, size, angle, endsLine: true, replaces: place }
}

/** Letters one below another are a line that leads down, on whose middle they stand. */
function downwards({ str, transform, height, hasEOL }: TextItem, size: number): PdfTextRun {
  const [a, b, , , x, y] = transform as [number, number, number, number, number, number]
  const angle = directionOf(a, b) - Math.PI / 2
  const toBaseline = turn({ x: 0, y: (DESCENT - CAP_HEIGHT) * 0.5 * size }, angle)
  return { str, x: x + toBaseline.x, y: y + toBaseline.y, w: Math.abs(height), size, angle, endsLine: hasEOL }
}

/** Tiny slants come from rounding. */
function directionOf(a: number, b: number): number {
  return a > 0 && Math.abs(b) < a / 1000 ? 0 : Math.atan2(b, a)
}

export function layerOf(runs: readonly PdfTextRun[] | undefined): PageTextLayer {
  const items = runs ?? []
  const starts: number[] = []
  let raw = ""
  for (const { str, endsLine } of items) {
    starts.push(raw.length)
    raw += str + (endsLine ? "\n" : " ")
  }
  return {
    isReadable: runs !== undefined,
    items,
    raw,
    starts,
    normRaw: raw.replace(/\s+/g, " ").trimStart(),
    readings: readingsOf(items, raw, starts),
  }
}

/** A text that is not folded yet, and for each character its place in `raw`. */
type Spelling = FoldedText

const DIVIDED = /(?<=\p{L})[-\u00ad\u2010]\s*\n\s*(?=\p{L})/gu
/** Nobody sees it within a line, but some programs write every hyphen so. */
const SOFT_HYPHEN = "\u00ad"
/** The reader takes the room between the letters of a spaced heading for blanks. */
const SPACED = /(?<!\S)\S(?: \S){2,}(?!\S)/g

function readingsOf(items: readonly PdfTextRun[], raw: string, starts: readonly number[]): FoldedText[] {
  const plain = foldText(raw)
  const successors = touchingRuns(items)
  const isSpaced = items.some(({ str }) => str.search(SPACED) >= 0)
  const isPlain = successors.size === 0 && !isSpaced && !raw.includes(SOFT_HYPHEN) && raw.search(DIVIDED) < 0
  if (isPlain) return [plain]

  const whole = inWholeWords(items, raw, starts, successors)
  const spellings = [whole]
  if (isSpaced) spellings.push(keeping(whole, SPACED, (character) => character !== " "))
  if (whole.text.search(DIVIDED) >= 0)
    spellings.push(
      keeping(whole, DIVIDED, () => false),
      // The word may have a hyphen of its own.
      keeping(whole, DIVIDED, (character) => /\S/.test(character)),
    )
  const others = spellings.filter(({ text }) => text !== raw || text.includes(SOFT_HYPHEN))
  return [plain, ...others.map(folded)]
}

/** Runs that touch follow each other, with nothing between them. */
function inWholeWords(
  items: readonly PdfTextRun[],
  raw: string,
  starts: readonly number[],
  successors: ReadonlyMap<number, number>,
): Spelling {
  const followers = new Set(successors.values())
  const normMap: number[] = []
  let text = ""
  for (const first of items.keys())
    for (let run = followers.has(first) ? undefined : first; run !== undefined; run = successors.get(run)) {
      const start = starts[run]!
      const end = start + items[run]!.str.length + (successors.has(run) ? 0 : 1)
      for (let at = start; at < end; at++) normMap.push(at)
      text += raw.slice(start, end)
    }
  return { text, normMap }
}

/** Of what the pattern finds, only some characters stay. */
function keeping({ text, normMap }: Spelling, pattern: RegExp, stays: (character: string) => boolean): Spelling {
  const dropped = new Set<number>()
  for (const { index, 0: found } of text.matchAll(pattern))
    for (let at = index; at < index + found.length; at++) if (!stays(text[at]!)) dropped.add(at)
  return {
    text: text.replace(pattern, (found) => found.split("").filter(stays).join("")),
    normMap: normMap.filter((_, at) => !dropped.has(at)),
  }
}

function folded(spelling: Spelling): FoldedText {
  const { text, normMap } = foldText(spelling.text.replaceAll(SOFT_HYPHEN, "-"))
  return { text, normMap: normMap.map((at) => spelling.normMap[at]!) }
}
