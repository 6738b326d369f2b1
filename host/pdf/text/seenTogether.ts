import { entriesIn, rowsWith } from "./besideEntries.ts"
import { type DrawnLine, drawnLines, isBelow, isBeside } from "./drawnLines.ts"
import type { PdfTextRun } from "./textRun.ts"

// As parts of the letters' size.
const NEAR = 3
const LARGE = 1.5
const CAPITAL = 0.68

/** A run, and whether a blank stands behind it. */
export type SeenRun = readonly [run: PdfTextRun, hasBlank: boolean]

/**
 * What people read as one though the file draws something else between: dates and amounts with their words, a name whose
 * parts stand in two boxes, below or beside each other, and a word with its large initial.
 */
export function seenTogether(runs: readonly PdfTextRun[]): SeenRun[][] {
  const lines = drawnLines(runs)
  const rows = [...rowsWith(entriesIn(lines), lines).values()].map((row) => row.map((run): SeenRun => [run, true]))
  const pieces = drawnLines(runs, true)
  const next = new Map(pieces.map((piece, index) => [piece, pieces[index + 1]]))
  const byHeight = pieces.toSorted((one, other) => other.y - one.y)
  const pairs = byHeight.flatMap((piece, index) => {
    const near = nearHeight(byHeight, index)
    const initialOf = piece.text.length === 1 && near.find((other) => isInitialOf(piece, other))
    const below = near.find((other) => isBelow(other, piece))
    const beside = near.find((other) => isBeside(piece, other) && isRightBehind(piece, other))
    return [initialOf, below, beside].flatMap((other) => {
      if (!other || other === next.get(piece)) return []
      const own = piece.runs.map((run, at): SeenRun => [run, other !== initialOf || at < piece.runs.length - 1])
      return [[...own, ...other.runs.map((run): SeenRun => [run, true])]]
    })
  })
  return [...rows, ...pairs]
}

/** The lines around one, from the highest on. */
function nearHeight(byHeight: readonly DrawnLine[], index: number): readonly DrawnLine[] {
  const { y, size } = byHeight[index]!
  const isNear = (at: number) => byHeight[at] !== undefined && Math.abs(byHeight[at].y - y) < NEAR * size
  let [from, to] = [index, index]
  while (isNear(from - 1)) from--
  while (isNear(to + 1)) to++
  return byHeight.slice(from, to + 1)
}

const isRightBehind = (piece: DrawnLine, other: DrawnLine): boolean =>
  other.x0 > piece.x1 && other.x0 - piece.x1 < piece.size

/** Their letters end at the same height. */
const isInitialOf = (initial: DrawnLine, { x0, y, size, angle }: DrawnLine): boolean =>
  initial.angle === angle &&
  initial.size > LARGE * size &&
  Math.abs(x0 - initial.x1) < initial.size / 4 &&
  Math.abs(initial.y + CAPITAL * initial.size - y - CAPITAL * size) < size / 3
