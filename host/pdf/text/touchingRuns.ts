import { type Point, turn } from "./point.ts"
import type { PdfTextRun } from "./textRun.ts"

// As parts of the letters' size. A blank is at least 0.2 wide.
const WIDEST_GAP = 0.15
const DEEPEST_OVERLAP = 0.3
const SAME_BASELINE = 0.1
/** A large initial stands on a lower line than its word. */
const SAME_LINE = 0.8

/**
 * For each run that another one goes on from without a gap, that other one: small capitals and a bold initial divide a
 * word so. It need not be the next one that the page draws.
 */
export function touchingRuns(items: readonly PdfTextRun[]): Map<number, number> {
  const written = [...items.keys()].filter((index) => items[index]!.str.trim() && items[index]!.goesOn === undefined)
  const starts = new Map<number, Point>(written.map((index) => [index, turn(items[index]!, -items[index]!.angle)]))
  const byLine = new Map<number, number[]>()
  for (const [index, { y }] of starts) {
    const line = byLine.get(Math.round(y))
    if (line) line.push(index)
    else byLine.set(Math.round(y), [index])
  }

  const successors = new Map<number, number>()
  for (const [index, { goesOn, endsLine }] of items.entries())
    if (goesOn && !endsLine && index < items.length - 1) successors.set(index, index + 1)
  const taken = new Set<number>()
  const link = (index: number, next: number | undefined, rise: number): boolean => {
    if (next === undefined || taken.has(next) || successors.has(index)) return false
    const [run, other, start, otherStart] = [items[index]!, items[next]!, starts.get(index)!, starts.get(next)!]
    const size = Math.max(run.size, other.size)
    const gap = otherStart.x - start.x - run.w
    const touches =
      Math.abs(run.angle - other.angle) < 0.01 &&
      (otherStart.x > start.x || run.w === 0) &&
      Math.abs(otherStart.y - start.y) < rise * size &&
      gap < WIDEST_GAP * size &&
      gap > -DEEPEST_OVERLAP * size
    if (touches) {
      successors.set(index, next)
      taken.add(next)
    }
    return touches
  }
  for (const [place, index] of written.entries()) link(index, written[place + 1], SAME_LINE)
  for (const [index, { y }] of starts)
    for (const line of [0, -1, 1])
      if (!successors.has(index)) byLine.get(Math.round(y) + line)?.some((next) => link(index, next, SAME_BASELINE))
  return successors
}
