import { turn } from "./point.ts"
import type { DrawnRun } from "./readingOrder.ts"
import { CAP_HEIGHT, DESCENT } from "./textRun.ts"

/** The direction of such lines. */
export const DOWN = Math.fround(-Math.PI / 2)

/** Where a line that leads down begins: letters stand on the middle of it. */
export function downwardStart(x: number, y: number, size: number, angle: number) {
  const toBaseline = turn({ x: 0, y: (DESCENT - CAP_HEIGHT) * 0.5 * size }, angle)
  return { x: x + toBaseline.x, y: y + toBaseline.y }
}

const LETTER = /^\s*[\p{Script=Han}\p{Script=Hiragana}\p{Script=Katakana}\u3000-\u30ff\ufe10-\ufe4f\uff00-\uffef]\s*$/u
/** The forms that some signs have only there. Elsewhere they are as wide as a letter. */
const TURNED = /[\ufe10-\ufe19\ufe30-\ufe4f]/g
const wide = (sign: string): string =>
  sign.replace(/[!-~]/, (narrow) => String.fromCharCode(narrow.charCodeAt(0) + 0xfee0))

/**
 * Browsers draw the letters of a line that leads down one by one, as if each were a line of its own, and Latin words in it
 * on their side. They become runs that lead down.
 */
export function withDownwardLines(runs: readonly DrawnRun[]): readonly DrawnRun[] {
  const written = runs.filter(({ str }) => str.trim())
  const letters = new Set(written.filter(({ str, angle }) => angle === 0 && LETTER.test(str)))
  const isBelow = (upper: DrawnRun, lower: DrawnRun) =>
    letters.has(lower) &&
    Math.abs(upper.x - lower.x) < 0.1 * lower.size &&
    Math.abs(upper.y - lower.y - lower.size) < 0.15 * lower.size
  const isBeside = (run: DrawnRun, other?: DrawnRun) =>
    other?.angle === DOWN && Math.abs(other.x - run.x) < run.size / 2
  const inColumns = new Set(
    written.filter((run, index) => {
      const [before, next] = [written[index - 1], written[index + 1]]
      const isPart = (before && isBelow(before, run)) || (next && isBelow(run, next))
      return letters.has(run) && (isPart || isBeside(run, before) || isBeside(run, next))
    }),
  )
  if (inColumns.size === 0) return runs

  const turned: DrawnRun[] = []
  for (const run of runs)
    if (run.str.trim() || turned.at(-1)?.angle !== DOWN) turned.push(inColumns.has(run) ? turnedDown(run) : run)
  return turned.map((run, index) => {
    const next = turned[index + 1]
    if (run.angle !== DOWN || !next) return run
    const [own, other] = [turn(run, -DOWN), turn(next, -DOWN)]
    const gap = other.x - own.x - run.w
    const endsLine = next.angle !== DOWN || Math.abs(own.y - other.y) > run.size / 2 || Math.abs(gap) > run.size
    return { ...run, endsLine, goesOn: !endsLine && gap < 0.15 * run.size }
  })
}

function turnedDown({ str, x, y, size, ...run }: DrawnRun): DrawnRun {
  const place = downwardStart(x + size / 2, y + (1 - DESCENT / 2) * size, size, DOWN)
  const text = str.trim().replace(TURNED, (sign) => wide(sign.normalize("NFKC")))
  return { ...run, ...place, str: text, w: size, size, angle: DOWN, letters: [] }
}
