import type { PageGlyphs } from "./glyphs.ts"
import { turn } from "./point.ts"
import { layerOf, type PageTextLayer } from "./textLayer.ts"
import type { PdfTextRun } from "./textRun.ts"

// A line is changed by drawing it anew over the old one, which stays in the file. So that nobody takes the old one for text
// of the page, the new one is marked, with the width of what it covers.

/** The runs that can be seen: new lines stand where the old ones did. */
export function seenRuns(runs: readonly PdfTextRun[]): readonly PdfTextRun[] {
  let seen = runs
  for (const line of runs) {
    if (line.covers === undefined) continue
    const before = seen.slice(0, seen.indexOf(line))
    const old = new Set(before.filter((run) => run.w > 0 && lies(run, run.w / 2, line)))
    const place = before.findIndex((run) => old.has(run))
    if (place < 0) continue
    const endsLine = [...old].some((run) => run.endsLine)
    seen = seen.flatMap((run, index) => {
      if (index === place) return [{ ...line, endsLine }]
      return run === line || old.has(run) ? [] : [run]
    })
  }
  return seen
}

/** Whether a place, so far along the baseline from where `from` is, lies on a line. */
function lies({ x, y }: Pick<PdfTextRun, "x" | "y">, along: number, line: PdfTextRun): boolean {
  const [place, start] = [turn({ x, y }, -line.angle), turn(line, -line.angle)]
  const distance = place.x + along - start.x
  return Math.abs(place.y - start.y) < 0.4 * line.size && distance > -0.1 * line.size && distance < line.covers!
}

export function seenLayerOf(layer: PageTextLayer): PageTextLayer {
  const runs = seenRuns(layer.items)
  return runs === layer.items ? layer : layerOf(runs)
}

/** The characters that lie under new lines. */
export function coveredGlyphs(seen: readonly PdfTextRun[], glyphs: PageGlyphs): ReadonlySet<number> {
  const covered = new Set<number>()
  for (const line of seen) {
    if (line.covers === undefined) continue
    const there: number[] = []
    for (let index = 0; index < glyphs.count; index++)
      if (glyphs.textOf(index).trim() && lies(glyphs.originOf(index), 0, line)) there.push(index)
    // What was drawn last lies on top.
    const own = Array.from(line.str.replace(/\s/g, "")).length
    for (const index of there.slice(0, there.length - own)) covered.add(index)
  }
  return covered
}
