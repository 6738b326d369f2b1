import type { RunSlice } from "./findOnPage.ts"
import { foldPieces } from "./foldText.ts"
import { DIVIDING_HYPHEN, type PageGlyphs } from "./glyphs.ts"
import { type Point, turn } from "./point.ts"
import { coveredGlyphs } from "./replacedText.ts"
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
  /** Whether that hides other words as well. */
  readonly coversMore: boolean
}

/** The characters of a run, where the page draws them. */
export class RunGlyphs {
  readonly run: PdfTextRun
  readonly all: readonly number[]
  /** Whether the page shows a picture of them instead. */
  readonly isGuess: boolean
  readonly #glyphs: PageGlyphs

  constructor(run: PdfTextRun, glyphs: PageGlyphs, covered: ReadonlySet<number>) {
    const { angle, size, w } = run
    const start = turn(run, -angle)
    const found: { readonly index: number; readonly x: number }[] = []
    for (let index = 0; index < glyphs.count; index++) {
      const { x, y } = turn(glyphs.originOf(index), -angle)
      const isInRun = Math.abs(y - start.y) < 0.4 * size && x > start.x - 0.1 * size && x < start.x + w - 0.02 * size
      if (!isInRun || covered.has(index)) continue
      const text = glyphs.textOf(index)
      // An accent belongs to the letter before it, wherever it begins.
      const place = /^\p{M}/u.test(text) ? (found.at(-1)?.x ?? x) : x
      if (text.trim()) found.push({ index, x: place })
    }
    if (run.hasLateLetters) found.sort((a, b) => a.x - b.x)
    this.run = run
    this.all = found.map(({ index }) => index)
    this.isGuess = this.all.some((index) => glyphs.isUnseen(index))
    this.#glyphs = glyphs
  }

  /** Those of a slice; nothing when they can't be told from the rest. */
  of(slice: RunSlice): number[] | undefined {
    return ownGlyphs(this.run, slice, this.all, this.#glyphs)
  }

  /** Where characters begin and end along the baseline. */
  spanOf(letters: readonly number[]): readonly [x0: number, x1: number] {
    const cells = letters.flatMap((index) => this.#upright(this.#glyphs.cellOf(index))).map(({ x }) => x)
    return [Math.min(...cells), Math.max(...cells)]
  }

  /** The corners of what they paint, in the space of the text. */
  inkOf(letters: readonly number[]): Point[] {
    return letters.flatMap((index) => this.#upright(this.#glyphs.inkOf(index)))
  }

  #upright(corners: readonly Point[]): Point[] {
    return corners.map((corner) => turn(corner, -this.run.angle))
  }
}

/** Finds the characters of slices among those that the page draws. */
export function placeSlices(
  items: readonly PdfTextRun[],
  slices: readonly RunSlice[],
  glyphs: PageGlyphs,
): PlacedSlice[] {
  const covered = coveredGlyphs(glyphs)
  const runs = new Map<PdfTextRun, RunGlyphs>()
  return slices.map((slice) => {
    const run = items[slice.run]!
    const { angle, size, w } = run
    const start = turn(run, -angle)
    const inRun = runs.get(run) ?? new RunGlyphs(run, glyphs, covered)
    runs.set(run, inRun)
    const own = inRun.of(slice)
    const hidden = inRun.isGuess ? inRun.of(wholeWords(run.str, slice)) : own
    const ink = inRun.inkOf(hidden ?? inRun.all)
    const xs = [...(hidden ? inRun.spanOf(hidden) : [start.x, start.x + w]), ...ink.map(({ x }) => x)]
    const ys = [start.y - DESCENT * size, start.y + CAP_HEIGHT * size, ...ink.map(({ y }) => y)]
    const cover = { x0: Math.min(...xs), x1: Math.max(...xs), y0: Math.min(...ys), y1: Math.max(...ys), angle }
    const others = run.str.slice(0, slice.from) + run.str.slice(slice.to)
    return {
      ...slice,
      coversMore: !hidden && /\S/.test(others),
      span: own && inRun.spanOf(own),
      cover: inRun.isGuess ? withRoom(cover, size, (hidden ?? inRun.all).length, beginningsIn(run, glyphs)) : cover,
    }
  })
}

/** Where the characters of the line begin in which a run stands. */
function beginningsIn(run: PdfTextRun, glyphs: PageGlyphs): number[] {
  const start = turn(run, -run.angle)
  return Array.from({ length: glyphs.count }, (_, index) => index)
    .filter((index) => glyphs.textOf(index).trim())
    .map((index) => turn(glyphs.originOf(index), -run.angle))
    .filter(({ y }) => Math.abs(y - start.y) < 0.4 * run.size)
    .map(({ x }) => x)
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
function ownGlyphs(
  { str: text, angle }: PdfTextRun,
  slice: RunSlice,
  inRun: readonly number[],
  glyphs: PageGlyphs,
): number[] | undefined {
  const wanted = lettersOf([...text.slice(slice.from, slice.to)]).text
  if (!wanted) return undefined
  const written = placesOf(wanted, lettersOf([...text]).text)
  const inTurn = written.indexOf(lettersOf([...text.slice(0, slice.from)]).text.length)
  const placeOf = (index: number) => turn(glyphs.originOf(index), -angle).x
  // Scripts that are read from the right may be drawn from the left, and only their joined letters may come turned around,
  // or only the letters of each word.
  const fromRight = inRun.toSorted((one, other) => placeOf(other) - placeOf(one))
  for (const order of [inRun, inRun.toReversed(), withTurnedPairs(inRun, glyphs), fromRight]) {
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

function withTurnedPairs(letters: readonly number[], glyphs: PageGlyphs): number[] {
  const turned: number[] = []
  for (const letter of letters) {
    const last = turned.at(-1)
    const isOneDrawing = last !== undefined && glyphs.originOf(last).x === glyphs.originOf(letter).x
    turned.splice(isOneDrawing ? -1 : turned.length, 0, letter)
  }
  return turned
}

/** In a text of both directions one reader has brackets as they are seen, the other one as they are read. */
const lettersOf = (pieces: readonly string[]) =>
  foldPieces(
    pieces.map((piece) =>
      piece === DIVIDING_HYPHEN
        ? "-"
        : piece
            .replace(/[\s\p{Cf}]/gu, "")
            .replaceAll(")", "(")
            .replaceAll("]", "["),
    ),
  )

function placesOf(wanted: string, text: string): number[] {
  const places: number[] = []
  for (let at = text.indexOf(wanted); at >= 0; at = text.indexOf(wanted, at + 1)) places.push(at)
  return places
}
