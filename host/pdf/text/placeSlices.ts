import type { RunSlice } from "./findOnPage.ts"
import { foldPieces } from "./foldText.ts"
import { DIVIDING_HYPHEN, type PageGlyphs } from "./glyphs.ts"
import { type Point, turn } from "./point.ts"
import { coveredGlyphs } from "./replacedLines.ts"
import { CAP_HEIGHT, DESCENT, type PdfTextRun } from "./textRun.ts"

/** A rectangle in the space of a text that stands at `angle`. */
export interface Box {
  readonly x0: number
  readonly x1: number
  readonly y0: number
  readonly y1: number
  readonly angle: number
}

export interface PlacedSlice extends RunSlice {
  /** Where its characters begin and end along the baseline; nothing when they can't be told from the rest of the run. */
  readonly span: readonly [x0: number, x1: number] | undefined
  /** What hides all of them: in doubt the whole run. */
  readonly cover: Box
}

/** Finds the characters of slices among those that the page draws. */
export function placeSlices(
  items: readonly PdfTextRun[],
  slices: readonly RunSlice[],
  glyphs: PageGlyphs,
): PlacedSlice[] {
  const origins = Array.from({ length: glyphs.count }, (_, index) => glyphs.originOf(index))
  const covered = coveredGlyphs(items, glyphs)
  return slices.map((slice) => {
    const run = items[slice.run]!
    const { angle, size, w } = run
    const start = turn(run, -angle)
    const inRun: number[] = []
    const beginnings: number[] = []
    for (let index = 0; index < origins.length; index++) {
      const { x, y } = turn(origins[index]!, -angle)
      if (covered.has(index) || Math.abs(y - start.y) >= 0.4 * size || !glyphs.textOf(index).trim()) continue
      beginnings.push(x)
      if (x > start.x - 0.1 * size && x < start.x + w - 0.02 * size) inRun.push(index)
    }
    const upright = (corners: Point[]) => corners.map((corner) => turn(corner, -angle))
    const spanOf = (letters: readonly number[]) => {
      const cells = letters.flatMap((index) => upright(glyphs.cellOf(index))).map(({ x }) => x)
      return [Math.min(...cells), Math.max(...cells)] as const
    }
    const own = ownGlyphs(run.str, slice, inRun, glyphs)
    const isGuess = inRun.some((index) => glyphs.isUnseen(index))
    const hidden = isGuess ? ownGlyphs(run.str, wholeWords(run.str, slice), inRun, glyphs) : own
    const ink = (hidden ?? inRun).flatMap((index) => upright(glyphs.inkOf(index)))
    const xs = [...(hidden ? spanOf(hidden) : [start.x, start.x + w]), ...ink.map(({ x }) => x)]
    const ys = [start.y - DESCENT * size, start.y + CAP_HEIGHT * size, ...ink.map(({ y }) => y)]
    const cover = { x0: Math.min(...xs), x1: Math.max(...xs), y0: Math.min(...ys), y1: Math.max(...ys), angle }
    return {
      ...slice,
      span: own && spanOf(own),
      cover: isGuess ? withRoom(cover, size, (hidden ?? inRun).length, beginnings) : cover,
    }
  })
}

/** Letters that were recognised in a picture are spread evenly over their word, whatever their widths in the picture. */
function wholeWords(text: string, { run, from, to }: RunSlice): RunSlice {
  const [start] = text.slice(0, from).match(/\S*$/)!
  const [end] = text.slice(to).match(/^\S*/)!
  return { run, from: from - start.length, to: to + end.length }
}

/**
 * Recognised words stand only about where the picture shows them. Many programs also squeeze them, to make room for the
 * blank behind them that takes as much as a letter.
 */
function withRoom(cover: Box, size: number, letters: number, beginnings: readonly number[]): Box {
  const { x0, x1, y0, y1 } = cover
  const next = Math.min(...beginnings.filter((x) => x >= x1))
  const margin = 0.1 * size
  return {
    ...cover,
    x0: x0 - margin,
    x1: Math.min(x1 + (x1 - x0) / letters + margin, Math.max(x1, next)),
    y0: y0 - margin,
    y1: y1 + margin,
  }
}

/**
 * The two readers may differ about a sign here and there, so the run is not compared as a whole: when both have the
 * slice's letters equally often, the same one in turn is meant.
 */
function ownGlyphs(text: string, slice: RunSlice, inRun: readonly number[], glyphs: PageGlyphs): number[] | undefined {
  const wanted = lettersOf([...text.slice(slice.from, slice.to)]).text
  if (!wanted) return undefined
  const written = placesOf(wanted, lettersOf([...text]).text)
  const inTurn = written.indexOf(lettersOf([...text.slice(0, slice.from)]).text.length)
  // Scripts that are read from the right may be drawn from the left.
  for (const order of [inRun, inRun.toReversed()]) {
    const drawn = lettersOf(order.map((index) => glyphs.textOf(index)))
    const places = placesOf(wanted, drawn.text)
    const at = places.length === written.length ? places[inTurn] : undefined
    if (at === undefined) continue
    let end = drawn.normMap[at + wanted.length - 1]! + 1
    while (end < order.length && /^\p{M}/u.test(glyphs.textOf(order[end]!))) end++
    return order.slice(drawn.normMap[at]!, end)
  }
  return undefined
}

const lettersOf = (pieces: readonly string[]) =>
  foldPieces(pieces.map((piece) => (piece === DIVIDING_HYPHEN ? "-" : piece.replace(/[\s\p{Cf}]/gu, ""))))

function placesOf(wanted: string, text: string): number[] {
  const places: number[] = []
  for (let at = text.indexOf(wanted); at >= 0; at = text.indexOf(wanted, at + 1)) places.push(at)
  return places
}
