import type { Line, Word } from "tesseract.js"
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

// As parts of the words' height.
const SAME_HEIGHT = 0.15
/** What stands in the middle of two lines is beside neither of them. */
const BESIDE = 0.7
/** Addresses beside a date and the like have fewer lines. */
const MOST = 6

/**
 * Whether most of what stands side by side on a page are texts of their own, such as the side column of a CV. In tables
 * and forms it stands on one height.
 */
export function hasTextsAside(layout: readonly Line[]): boolean {
  const height = heightOf(layout.flatMap(({ words }) => words))
  const tilt = tiltOf(layout)
  const lines = layout.map(({ bbox, baseline }) => ({ ...bbox, y: baseline.y0 - tilt * baseline.x0 }))
  const steps = lines.map((line) => {
    const others = lines.filter(({ x0, x1 }) => x0 > line.x1 || x1 < line.x0)
    return Math.min(...others.map(({ y }) => Math.abs(y - line.y))) / height
  })
  const beside = steps.filter((step) => step < BESIDE)
  const uneven = beside.filter((step) => step > SAME_HEIGHT)
  return uneven.length > MOST && 2 * uneven.length > beside.length
}

/** How askew a page was scanned, by its longest lines. */
function tiltOf(lines: readonly Line[]): number {
  const long = lines.map(({ baseline }) => baseline).sort((one, other) => other.x1 - other.x0 - one.x1 + one.x0)
  return middleOf(long.slice(0, 9).map(({ x0, y0, x1, y1 }) => (y1 - y0) / (x1 - x0)))
}

export const heightOf = (words: readonly Word[]): number => middleOf(words.map(({ bbox: { y0, y1 } }) => y1 - y0))

const middleOf = (values: readonly number[]): number => values.toSorted((a, b) => a - b)[values.length >> 1] ?? 0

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
  const height = heightOf(words)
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
