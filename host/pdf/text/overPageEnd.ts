import { type RunSlice, slicesOf } from "./findOnPage.ts"
import { areOneText, foldText, foldWording } from "./foldText.ts"
import { turn } from "./point.ts"
import type { PageTextLayer } from "./textLayer.ts"

/** The parts of a wording that begins on one page and ends on the next: in doubt, all that could be one. */
export interface DividedWording {
  readonly beginning: readonly RunSlice[]
  readonly end: readonly RunSlice[]
}

/** All lines of a paragraph are equally far apart, but for so much. */
const ROUNDING = 0.05
/** Notes, addresses and numbers at the foot or the head of a page have fewer lines, of which some stand side by side. */
const MOST_BESIDE = 12

/**
 * Where a wording runs over the end of a page. Its text goes on from the last line of a paragraph to the first one of
 * another, with only a few lines below the one and above the other.
 */
export function findOverPageEnd(page: PageTextLayer, next: PageTextLayer, needle: string): DividedWording | undefined {
  const wanted = foldWording(needle)
  const length = 2 * needle.length + 20
  const [beginnings, ends]: [RunSlice[][], RunSlice[][]] = [[], []]
  const { last, first: firstLines } = pageEnd(page, next)
  for (const { end } of last) {
    const before = part(page, Math.max(0, end - length), end)
    for (const [first, rest] of divisionsOf(wanted, before.text)) {
      const to = before.text.lastIndexOf(first) + first.length
      for (const { start } of firstLines) {
        const after = part(next, start, start + length)
        if (!after.text.startsWith(rest)) continue
        beginnings.push(slicesOf(page, before.places.slice(to - first.length, to)))
        ends.push(slicesOf(next, after.places.slice(0, rest.length)))
      }
    }
  }
  return ends.length > 0 ? { beginning: beginnings.flat(), end: ends.flat() } : undefined
}

interface PageEnd {
  readonly next: PageTextLayer
  /** The last lines of paragraphs near the foot of the page. */
  readonly last: readonly TextLine[]
  /** The first ones near the head of the next page. */
  readonly first: readonly TextLine[]
}

/** Many wordings are looked for in the same pages. */
const known = new WeakMap<PageTextLayer, PageEnd>()

function pageEnd(page: PageTextLayer, next: PageTextLayer): PageEnd {
  const before = known.get(page)
  if (before?.next === next) return before
  const [lines, others] = [linesOf(page), linesOf(next)]
  const spacing = usualSpacing([lines, others])
  const found = { next, last: edgeLines(lines, -1, spacing), first: edgeLines(others, 1, spacing) }
  known.set(page, found)
  return found
}

/** The ways in which a wording can begin at the end of a line: up to a blank or a hyphen, or anywhere in some scripts. */
function divisionsOf(wanted: string, line: string): (readonly [first: string, rest: string])[] {
  const ways = Array.from({ length: Math.max(0, wanted.length - 1) }, (_, index) => {
    const [first, rest] = [wanted.slice(0, index + 1), wanted.slice(index + 1)]
    const isWhole = /[\s-]$/.test(first) || areOneText(first.at(-1)!, rest[0]!)
    return [first.trimEnd(), rest.trimStart(), isWhole ? "" : "-"] as const
  })
  return ways.flatMap(([first, rest, hyphen]) => (rest && line.endsWith(first + hyphen) ? [[first, rest]] : []))
}

/** A part of a page's text as wording is compared, and where its characters stand. */
function part({ raw }: PageTextLayer, from: number, to: number): { text: string; places: number[] } {
  const { text, normMap } = foldText(raw.slice(from, to).replaceAll("\u00ad", "-"))
  return { text: text.trimEnd(), places: normMap.map((at) => from + at) }
}

interface TextLine {
  /** In the text of the page. */
  readonly start: number
  readonly end: number
  readonly x0: number
  readonly x1: number
  readonly y: number
  readonly size: number
  readonly angle: number
}

/** Those with nothing of their paragraph below (-1) or above (1), and only a few lines at all. */
function edgeLines(lines: readonly TextLine[], side: 1 | -1, spacing: number): TextLine[] {
  const byHeight = lines.toSorted((a, b) => a.y - b.y)
  return lines.filter(
    (line) =>
      rowCount(beyond(line, byHeight, side)) <= MOST_BESIDE &&
      Math.abs(roomBeside(line, lines, side) / line.size / spacing - 1) > ROUNDING,
  )
}

/** The lines below (-1) or above (1). */
const beyond = (line: TextLine, lines: readonly TextLine[], side: 1 | -1): TextLine[] =>
  lines.filter(({ angle, y }) => angle === line.angle && side * (y - line.y) > line.size / 2)

/** How many rows of lines there are, which are sorted by their height. */
const rowCount = (lines: readonly TextLine[]): number =>
  lines.filter(({ y, size }, index) => index === 0 || y - lines[index - 1]!.y > size / 2).length

const roomBeside = (line: TextLine, lines: readonly TextLine[], side: 1 | -1): number =>
  Math.min(
    ...beyond(line, lines, side)
      .filter(({ x0, x1 }) => x0 < line.x1 && line.x0 < x1)
      .map(({ y }) => Math.abs(y - line.y)),
  )

/** What lies between the lines of a paragraph, as a part of their size: there is seldom less, and often more. */
function usualSpacing(pages: readonly (readonly TextLine[])[]): number {
  const spacings = pages
    .flatMap((lines) => lines.map((line) => roomBeside(line, lines, -1) / line.size))
    .sort((a, b) => a - b)
  return spacings[spacings.length >> 2] ?? 0
}

function linesOf({ items, starts }: PageTextLayer): TextLine[] {
  const lines: TextLine[] = []
  let isNew = true
  for (const [index, run] of items.entries()) {
    const { x, y } = turn(run, -run.angle)
    const end = starts[index]! + run.str.length
    const last = isNew ? undefined : lines.pop()
    const own = { start: starts[index]!, x0: x, x1: x + run.w, y, size: run.size, angle: run.angle }
    if (run.str.trim() || last)
      lines.push(last ? { ...last, end, x0: Math.min(last.x0, x), x1: Math.max(last.x1, own.x1) } : { ...own, end })
    isNew = run.endsLine || lines.length === 0
  }
  return lines
}
