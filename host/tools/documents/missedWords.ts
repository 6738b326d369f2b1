import type { Bbox, Line, Page, Word } from "tesseract.js"

export const linesOf = ({ blocks }: Page): Line[] =>
  blocks?.flatMap(({ paragraphs }) => paragraphs.flatMap(({ lines }) => lines)) ?? []

/**
 * The text of a page, with the words that only another reading has where this one has none. They stand in their line, or
 * behind the one that they follow there.
 */
export function withMissedWords(page: Page, other: Page, isSure: (word: Word) => boolean): string {
  const lines = linesOf(page).map(({ bbox, words, text }) => ({ bbox, words, text }))
  const known = lines.flatMap(({ words }) => words).filter(isSure)
  let last = -1
  for (const { bbox, words } of linesOf(other)) {
    const own = lines.indexOf(
      lines
        .filter((line) => isBeside(line.bbox, bbox))
        .sort((a, b) => distance(a.bbox, bbox) - distance(b.bbox, bbox))[0]!,
    )
    if (own >= 0) last = own
    const unknown = words.filter((word) => !known.some((one) => isBeside(one.bbox, word.bbox)))
    // Half an amount is worse than none.
    const missed = phrasesOf(unknown)
      .filter((phrase) => 2 * phrase.filter(isSure).length >= phrase.length)
      .flat()
    if (missed.length === 0) continue
    const seen = own < 0 ? [] : lines[own]!.words.filter((word) => !missed.some((one) => isBeside(one.bbox, word.bbox)))
    const all = [...seen, ...missed].sort((a, b) => a.bbox.x0 - b.bbox.x0)
    const line = { bbox, words: all, text: `${all.map(({ text }) => text).join(" ")}\n` }
    if (own < 0) lines.splice(++last, 0, line)
    else lines[own] = line
  }
  return lines
    .map(({ text }) => text)
    .join("")
    .trim()
}

/** Words that stand together. Between cells there is more room. */
function phrasesOf(words: readonly Word[]): Word[][] {
  const phrases: Word[][] = []
  for (const word of words.filter(({ text }) => /[\p{L}\p{N}]/u.test(text))) {
    const end = phrases.at(-1)?.at(-1)?.bbox.x1 ?? Number.NEGATIVE_INFINITY
    if (word.bbox.x0 - end > word.bbox.y1 - word.bbox.y0) phrases.push([])
    phrases.at(-1)!.push(word)
  }
  return phrases
}

/** Whether two words or lines share a place. */
function isBeside(a: Bbox, b: Bbox): boolean {
  const height = Math.min(a.y1, b.y1) - Math.max(a.y0, b.y0)
  return 2 * height > Math.min(a.y1 - a.y0, b.y1 - b.y0) && a.x0 < b.x1 && b.x0 < a.x1
}

/** How much higher or lower one lies: lines that are askew share places with their neighbours. */
const distance = (a: Bbox, b: Bbox): number => Math.abs(a.y0 + a.y1 - b.y0 - b.y1)
