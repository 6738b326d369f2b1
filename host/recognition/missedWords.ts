import type { Bbox, Block, Line, Word } from "tesseract.js"

export type ReadLine = Pick<Line, "bbox" | "words" | "text">

export const linesIn = (blocks: readonly Block[] | null): Line[] =>
  blocks?.flatMap(({ paragraphs }) => paragraphs.flatMap(({ lines }) => lines)) ?? []

export const textOf = (lines: readonly ReadLine[]): string =>
  lines
    .map(({ text }) => text)
    .join("")
    .trim()

/** Where the layout of a page has words, but a reading has none. */
export function missedPlaces(layout: readonly ReadLine[], lines: readonly ReadLine[]): Bbox[] {
  const read = lines.flatMap(({ words }) => words)
  const words = layout.flatMap((line) => line.words)
  return words.map(({ bbox }) => bbox).filter((place) => !read.some(({ bbox }) => isBeside(bbox, place)))
}

/**
 * What was read of a page, with the words that only another reading has where this one has none. They stand in their line,
 * or in one of their own behind the one above them.
 */
export function withMissedWords(
  page: readonly ReadLine[],
  other: readonly ReadLine[],
  isSure: (word: Word) => boolean,
): ReadLine[] {
  const lines = [...page]
  const known = lines.flatMap(({ words }) => words).filter(isSure)
  for (const { bbox, words } of other) {
    const own = lines.indexOf(
      lines
        .filter((line) => isBeside(line.bbox, bbox))
        .sort((a, b) => distance(a.bbox, bbox) - distance(b.bbox, bbox))[0]!,
    )
    const unknown = words.filter((word) => !known.some((one) => isBeside(one.bbox, word.bbox)))
    // Half an amount is worse than none.
    const missed = phrasesOf(unknown)
      .filter((phrase) => 2 * phrase.filter(isSure).length >= phrase.length)
      .flat()
    if (missed.length === 0) continue
    const seen = own < 0 ? [] : lines[own]!.words.filter((word) => !missed.some((one) => isBeside(one.bbox, word.bbox)))
    const all = [...seen, ...missed].sort((a, b) => a.bbox.x0 - b.bbox.x0)
    const line = { bbox, words: all, text: `${all.map(({ text }) => text).join(" ")}\n` }
    if (own < 0) lines.splice(placeFor(bbox, lines), 0, line)
    else lines[own] = line
  }
  return lines
}

/** Columns are read one after the other, so only what lies above or below a line tells where it belongs. */
function placeFor({ x0, x1, y0 }: Bbox, lines: readonly ReadLine[]): number {
  const inColumn = lines.filter(({ bbox }) => bbox.x0 < x1 && x0 < bbox.x1).sort((a, b) => a.bbox.y0 - b.bbox.y0)
  const above = inColumn.findLast(({ bbox }) => bbox.y0 < y0)
  if (above) return lines.indexOf(above) + 1
  return inColumn[0] ? lines.indexOf(inColumn[0]) : lines.length
}

/** Words that stand together, with the signs beside them. Between cells there is more room. */
function phrasesOf(words: readonly Word[]): Word[][] {
  const phrases: Word[][] = []
  for (const word of words) {
    const before = phrases.at(-1)?.at(-1)
    // A dash alone is no measure.
    const size = Math.max(heightOf(word), before ? heightOf(before) : 0)
    if (!before || word.bbox.x0 - before.bbox.x1 > size) phrases.push([])
    phrases.at(-1)!.push(word)
  }
  return phrases.filter((phrase) => phrase.some(({ text }) => /[\p{L}\p{N}]/u.test(text)))
}

const heightOf = ({ bbox }: Word): number => bbox.y1 - bbox.y0

/** Whether two words or lines share a place. */
function isBeside(a: Bbox, b: Bbox): boolean {
  const height = Math.min(a.y1, b.y1) - Math.max(a.y0, b.y0)
  return 2 * height > Math.min(a.y1 - a.y0, b.y1 - b.y0) && a.x0 < b.x1 && b.x0 < a.x1
}

/** How much higher or lower one lies: lines that are askew share places with their neighbours. */
const distance = (a: Bbox, b: Bbox): number => Math.abs(a.y0 + a.y1 - b.y0 - b.y1)
