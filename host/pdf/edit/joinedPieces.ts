import { turn } from "../text/point.ts"
import { layerOf, type PageTextLayer } from "../text/textLayer.ts"
import type { PdfTextRun } from "../text/textRun.ts"
import { touchingRuns } from "../text/touchingRuns.ts"

/** A run that the page draws in several pieces. */
interface JoinedRun extends PdfTextRun {
  /** The first character of each. */
  readonly pieces: readonly number[]
}

/** Browsers begin a new piece at each joined letter such as "ff". Those of one typeface that touch each other are one run. */
export function withJoinedPieces(layer: PageTextLayer): PageTextLayer {
  const successors = touchingRuns(layer.items)
  const runs: PdfTextRun[] = []
  for (const [index, run] of layer.items.entries()) {
    const last = runs.at(-1)
    if (last && successors.get(index - 1) === index && isAlike(last, run)) runs[runs.length - 1] = joined(last, run)
    else runs.push(run)
  }
  return runs.length === layer.items.length ? layer : layerOf(runs)
}

function isAlike(one: PdfTextRun, other: PdfTextRun): boolean {
  const rise = turn(other, -one.angle).y - turn(one, -one.angle).y
  return (
    !one.isFromRight &&
    [rise, one.size - other.size].every((difference) => Math.abs(difference) < 0.01 * one.size) &&
    one.font === other.font
  )
}

const joined = (run: PdfTextRun, next: PdfTextRun): JoinedRun => ({
  ...run,
  str: run.str + next.str,
  w: Math.hypot(next.x - run.x, next.y - run.y) + next.w,
  endsLine: next.endsLine,
  ...(next.goesOn !== undefined && { goesOn: next.goesOn }),
  ...((run.hasLateLetters || next.hasLateLetters) && { hasLateLetters: true }),
  pieces: [...piecesOf(run), run.str.length],
})

const piecesOf = (run: PdfTextRun): readonly number[] => (run as Partial<JoinedRun>).pieces ?? [0]

/** Characters of a run, each counted from the beginning of its piece: so the readers of the file know them. */
export function inPieces(run: PdfTextRun, from: number, last: PdfTextRun, to: number): { from: number; to: number } {
  const [start, end] = [
    piecesOf(run).findLast((piece) => piece <= from)!,
    piecesOf(last).findLast((piece) => piece < to) ?? 0,
  ]
  return { from: from - start, to: to - end }
}
