import type { PageGlyphs } from "./glyphs.ts"
import { type Point, turn } from "./point.ts"
import type { ReplacedPlace } from "./replacementMark.ts"
import { layerOf, type PageTextLayer } from "./textLayer.ts"
import type { PdfTextRun } from "./textRun.ts"

/** The runs as they are seen: new words stand in the place of the old ones. */
export function seenRuns(runs: readonly PdfTextRun[]): readonly PdfTextRun[] {
  if (!runs.some(({ replaces }) => replaces)) return runs
  let seen: PdfTextRun[] = []
  for (const run of runs) {
    const changed = run.replaces && withWords(seen, run.str, run.replaces)
    if (changed) seen = changed
    else if (!run.replaces || run.str) seen.push(run)
  }
  return seen
}

/** Nothing when another program has changed the line since. */
function withWords(runs: readonly PdfTextRun[], words: string, place: ReplacedPlace): PdfTextRun[] | undefined {
  const inset = Math.min(0.1 * place.size, place.width / 2)
  const isAt = (run: PdfTextRun, along: number) => {
    const { x, y } = fromStart(run, place)
    return run.w > 0 && Math.abs(y) < 0.4 * place.size && along >= x && along <= x + run.w
  }
  // The run before may reach into the place, so the one counts in which the character stands nearest to where it should.
  const nearest = (found: readonly PdfTextRun[], character: number, along: number) => {
    const distance = (run: PdfTextRun) =>
      Math.abs(fromStart(run, place).x + (run.w * character) / run.str.length - along)
    return found.toSorted((one, other) => distance(one) - distance(other))[0]
  }
  // Accents can be runs of their own, over the letters of others.
  const first = nearest(
    runs.filter((run) => isAt(run, inset) && run.str.length > place.from),
    place.from,
    0,
  )
  const isLast = (run: PdfTextRun) => isAt(run, place.width - inset) && run.str.length >= place.to
  const last = first && isLast(first) ? first : nearest(runs.filter(isLast), place.to, place.width)
  if (!first || !last) return undefined
  const [start, end] = [fromStart(first, place).x, fromStart(last, place).x + last.w]
  const old = runs.filter((run) => {
    const { x, y } = fromStart(run, place)
    const middle = x + run.w / 2
    return run.w > 0 && Math.abs(y) < 0.4 * place.size && middle > start && middle < end
  })
  const whole: PdfTextRun = {
    ...first,
    str: first.str.slice(0, place.from) + words + last.str.slice(place.to),
    w: end - start,
    endsLine: old.some(({ endsLine }) => endsLine),
    hasLateLetters: true,
  }
  return runs.flatMap((run) => (run === first ? [whole] : old.includes(run) ? [] : [run]))
}

function fromStart(point: Point, place: ReplacedPlace): Point {
  const [{ x, y }, start] = [turn(point, -place.angle), turn(place, -place.angle)]
  return { x: x - start.x, y: y - start.y }
}

export function seenLayerOf(layer: PageTextLayer): PageTextLayer {
  const runs = seenRuns(layer.items)
  return runs === layer.items ? layer : layerOf(runs)
}

/** The characters that lie under new words. */
export function coveredGlyphs(glyphs: PageGlyphs): ReadonlySet<number> {
  const covered = new Set<number>()
  const replacements = glyphs.replacements()
  if (replacements.length === 0) return covered
  for (let index = 0; index < glyphs.count; index++) {
    const turnOfGlyph = glyphs.turnOf(index)
    const isCovered = replacements.some(({ turn, place }) => {
      if (turnOfGlyph > turn) return false
      const cell = glyphs.cellOf(index).map((corner) => fromStart(corner, place).x)
      const middle = (Math.min(...cell) + Math.max(...cell)) / 2
      const { y } = fromStart(glyphs.originOf(index), place)
      return Math.abs(y) < 0.4 * place.size && middle > -0.02 * place.size && middle < place.width + 0.02 * place.size
    })
    if (isCovered) covered.add(index)
  }
  return covered
}
