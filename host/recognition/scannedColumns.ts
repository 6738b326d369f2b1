import type { Word } from "tesseract.js"
import type { ReadLine } from "./missedWords.ts"

/** A line of a scan that could be one of two columns. */
interface Pair {
  readonly x0: number
  readonly left: number
  readonly right: number
  readonly x1: number
  /** The sides that begin with a small letter, since their text goes on from the line above. */
  readonly goingOn: readonly boolean[]
}

/** Cells of tables seldom have so many lines, or fill them. */
const LINES = 5
const FILLED = 0.75

/** Whether there are columns of running text: several lines one below another in which it fills both sides of a gap. */
export const hasColumns = (lines: readonly ReadLine[]): boolean => {
  const pairs = lines.map(pairsIn)
  return pairs.some((first, index) =>
    first.some((pair) => {
      const column = [pair]
      for (const next of pairs.slice(index + 1, index + LINES)) {
        const below = next.find((one) => areColumns([...column, one]))
        if (below) column.push(below)
        else break
      }
      return column.length === LINES && [0, 1].every((side) => column.filter((one) => one.goingOn[side]).length > 1)
    }),
  )
}

function areColumns(pairs: readonly Pair[]): boolean {
  const [x0, left] = [Math.min(...pairs.map((pair) => pair.x0)), Math.max(...pairs.map((pair) => pair.left))]
  const [right, x1] = [Math.min(...pairs.map((pair) => pair.right)), Math.max(...pairs.map((pair) => pair.x1))]
  return (
    left < right &&
    pairs.every((pair) => pair.left - pair.x0 > FILLED * (left - x0) && pair.x1 - pair.right > FILLED * (x1 - right))
  )
}

function pairsIn({ words, bbox }: ReadLine): Pair[] {
  const heights = words.map(({ bbox: { y0, y1 } }) => y1 - y0).sort((one, other) => one - other)
  const height = heights[heights.length >> 1] ?? 0
  return words.flatMap((word, index) => {
    const [left, right] = [words[index - 1]?.bbox.x1 ?? word.bbox.x0, word.bbox.x0]
    const isApart = right - left > 0.7 * height
    if (!isApart || !isText(words.slice(0, index)) || !isText(words.slice(index))) return []
    return [
      { x0: bbox.x0, left, right, x1: bbox.x1, goingOn: [words[0]!, word].map(({ text }) => /^\p{Ll}/u.test(text)) },
    ]
  })
}

const isText = (words: readonly Word[]): boolean => words.filter(({ text }) => /\p{L}{2}/u.test(text)).length > 2
