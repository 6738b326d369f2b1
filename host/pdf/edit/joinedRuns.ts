import { turn } from "../text/point.ts"
import type { PdfTextRun } from "../text/textRun.ts"

// As parts of the letters' size.
const SAME = 0.01
const TOUCHING = 0.1
/** Cells of a table have more between them. */
const WIDEST_BLANK = 0.5

/**
 * For each run the first one of those that it is one with. Browsers begin a new run at each joined letter such as "ff",
 * and take blanks from another typeface: those of one typeface that touch each other are one.
 */
export function joinedRuns(items: readonly PdfTextRun[]): number[] {
  const firsts: number[] = []
  let written: PdfTextRun | undefined
  for (const [index, run] of items.entries()) {
    const isBlank = !run.str.trim()
    const before = items[index - 1]
    const isOne = before && touches(before, run) && (isBlank || !written || written.font === run.font)
    firsts.push(isOne ? firsts[index - 1]! : index)
    if (!isOne) written = undefined
    if (!isBlank) written = run
  }
  return firsts
}

function touches(run: PdfTextRun, next: PdfTextRun): boolean {
  const [start, nextStart] = [turn(run, -run.angle), turn(next, -run.angle)]
  const differences = [run.size - next.size, start.y - nextStart.y, run.angle - next.angle]
  return (
    !run.endsLine &&
    [run, next].every(({ str, w }) => str.trim() || w < WIDEST_BLANK * run.size) &&
    differences.every((difference) => Math.abs(difference) < SAME * run.size) &&
    Math.abs(nextStart.x - start.x - run.w) < TOUCHING * run.size
  )
}
