import type { PDFDocumentProxy } from "pdfjs-dist"
import { type FoldedText, foldText } from "./foldText.ts"

// All places are in the space of the page: points from its bottom left corner, before it is turned for reading.

/** A piece of text as the page draws it. */
export interface PdfTextRun {
  readonly str: string
  /** Where its baseline begins. */
  readonly x: number
  readonly y: number
  /** Along the baseline. */
  readonly w: number
  readonly size: number
  /** The direction of the baseline, in radians; 0 for upright text. */
  readonly angle: number
  readonly endsLine: boolean
}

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
  /** What wording is looked for in: the text, and when words are divided at line ends also with those put together. */
  readonly readings: readonly FoldedText[]
}

const NO_TRANSFORM = [12, 0, 0, 12, 0, 0]

/** The text of a page; nothing when it can't be read. */
export async function readRuns(document: PDFDocumentProxy, pageNumber: number): Promise<PdfTextRun[] | undefined> {
  const page = await document.getPage(pageNumber).catch(() => undefined)
  const content = await page
    ?.getTextContent({ disableNormalization: true })
    .catch(() => page.getTextContent())
    .catch(() => undefined)
  if (!content) return undefined
  const runs: PdfTextRun[] = []
  for (const item of content.items) {
    if (!("str" in item)) continue
    const [a, b, , d, x, y] = (item.transform ?? NO_TRANSFORM) as number[]
    runs.push({
      str: item.str ?? "",
      x: x ?? 0,
      y: y ?? 0,
      w: item.width || 0,
      size: Math.abs(item.height || d || 12),
      angle: directionOf(a ?? 1, b ?? 0),
      endsLine: item.hasEOL,
    })
  }
  return runs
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
  const text = foldText(raw)
  return {
    isReadable: runs !== undefined,
    items,
    raw,
    starts,
    normRaw: raw.replace(/\s+/g, " ").trimStart(),
    readings: DIVIDED.test(raw) ? [text, joined(raw, ""), joined(raw, "-")] : [text],
  }
}

const DIVIDED = /(?<=\p{L})[-\u00ad\u2010]\s*\n\s*(?=\p{L})/u

/** Without the line ends within words, which may have a hyphen of their own. */
function joined(raw: string, hyphen: string): FoldedText {
  const places: number[] = []
  let text = ""
  let from = 0
  const take = (to: number) => {
    for (let at = from; at < to; at++) places.push(at)
    text += raw.slice(from, to)
  }
  for (const { index, 0: found } of raw.matchAll(new RegExp(DIVIDED, "gu"))) {
    take(index)
    if (hyphen) places.push(index)
    text += hyphen
    from = index + found.length
  }
  take(raw.length)
  const folded = foldText(text)
  return { text: folded.text, map: folded.map.map((at) => places[at]!) }
}
