import { turn } from "./point.ts"
import type { PdfTextRun } from "./textRun.ts"

/** A line as the file draws it. Its places are in the space of the text. */
export interface DrawnLine {
  readonly runs: readonly PdfTextRun[]
  readonly text: string
  readonly x0: number
  readonly x1: number
  readonly y: number
  readonly size: number
  readonly angle: number
  /** There is room between some of its words. */
  readonly hasCells: boolean
}

// As parts of the letters' size.
const SAME_HEIGHT = 0.35
const CELL_GAP = 1

export const isBelow = (line: DrawnLine, other: DrawnLine): boolean =>
  line.angle === other.angle && line.y < other.y - other.size / 2 && line.x0 < other.x1 && line.x1 > other.x0

export const isBeside = (line: DrawnLine, other: DrawnLine): boolean =>
  line.angle === other.angle && Math.abs(line.y - other.y) < SAME_HEIGHT * line.size

/** `dividesCells` ends lines at the room between their cells, too. */
export function drawnLines(runs: readonly PdfTextRun[], dividesCells = false): DrawnLine[] {
  const lines: DrawnLine[] = []
  let own: PdfTextRun[] = []
  for (const [index, run] of runs.entries()) {
    if (run.str) own.push(run)
    const isEnd = run.endsLine || index === runs.length - 1 || (dividesCells && isRoomBetween(run, runs[index + 1]!))
    if (!isEnd) continue
    const written = own.filter(({ str }) => str.trim())
    if (written.length > 0) {
      const { size, angle } = written.reduce((one, other) => (other.str.length > one.str.length ? other : one))
      const places = written.map((one) => ({ ...turn(one, -angle), w: one.w }))
      const [x0, x1] = [Math.min(...places.map(({ x }) => x)), Math.max(...places.map(({ x, w }) => x + w))]
      const hasCells = places.some(
        ({ x }, index) => index > 0 && Math.abs(x - places[index - 1]!.x - places[index - 1]!.w) > CELL_GAP * size,
      )
      lines.push({
        hasCells,
        runs: own,
        text: written.map(({ str }) => str.trim()).join(" "),
        x0,
        x1,
        y: places[0]!.y,
        size,
        angle,
      })
    }
    own = []
  }
  return lines
}

/** A blank can be as wide as the room that it stands for. */
const isRoomBetween = (run: PdfTextRun, next: PdfTextRun): boolean =>
  Math.abs(turn(next, -run.angle).x - turn(run, -run.angle).x - (run.str.trim() ? run.w : 0)) > CELL_GAP * run.size
