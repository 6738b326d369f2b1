import { areOneText } from "./foldText.ts"
import type { LineWord, TextLine } from "./textLines.ts"

export interface Column {
  readonly x0: number
  readonly x1: number
}

export const isIn = (word: Column, column: Column): boolean => word.x0 < column.x1 && word.x1 > column.x0

/** One line of a cell. */
interface CellLine {
  readonly words: readonly LineWord[]
  readonly column: Column
  readonly y: number
  readonly size: number
}

interface Cell {
  readonly row: TextLine
  readonly lines: CellLine[]
}

// As parts of the letters' size.
const SAME_HEIGHT = 0.3
const LINE_STEP = 2

/** Where the rest of a row stands beside a cell of several lines: to which row a line belongs, and the row's height. */
const ALIGNMENTS: readonly {
  rowOf(rows: readonly TextLine[], line: CellLine): TextLine | undefined
  heightOf(first: CellLine, last: CellLine): number
}[] = [
  {
    rowOf: (rows, { y, size }) => rows.find((row) => row.y < y + SAME_HEIGHT * size),
    heightOf: (_, last) => last.y,
  },
  {
    rowOf: (rows, { y, size }) => rows.findLast((row) => row.y > y - SAME_HEIGHT * size),
    heightOf: (first) => first.y,
  },
  {
    rowOf: (rows, { y }) => rows.toSorted((one, other) => Math.abs(one.y - y) - Math.abs(other.y - y))[0],
    heightOf: (first, last) => (first.y + last.y) / 2,
  },
]

/**
 * Some programs draw the cells of a table that have several lines or scripts after all others. They belong to the row on
 * whose height they stand. Such words, each with its row and as it is read there.
 */
export function lateCells(rows: readonly TextLine[], columns: readonly Column[], later: readonly TextLine[]) {
  const lines = cellLinesIn(columns, later)
  const [cells] = ALIGNMENTS.map(({ rowOf, heightOf }) => {
    const found: Cell[] = []
    for (const line of lines) {
      const row = rowOf(rows, line)
      const cell = found.findLast((one) => one.row === row && one.lines[0]!.column === line.column)
      const step = cell ? cell.lines.at(-1)!.y - line.y : 0
      if (step > 0 && step < LINE_STEP * line.size) cell!.lines.push(line)
      else if (row) found.push({ row, lines: [line] })
    }
    return found.filter(({ row, lines }) => {
      const isFree = !row.words.some((word) => isIn(word, lines[0]!.column))
      return isFree && Math.abs(heightOf(lines[0]!, lines.at(-1)!) - row.y) < SAME_HEIGHT * row.size
    })
  }).sort((one, other) => countOf(other) - countOf(one))

  const found = new Map<LineWord, { readonly row: TextLine; readonly word: LineWord }>()
  for (const { row, lines } of cells!) {
    let before = ""
    for (const { words, column } of lines)
      for (const word of words) {
        const gap = word === words[0] && !areOneText(before, word.text[0]!) ? " " : word.gap
        found.set(word, { row, word: { ...word, ...column, gap } })
        before = word.text.at(-1)!
      }
  }
  return found
}

const countOf = (cells: readonly Cell[]): number => cells.flatMap(({ lines }) => lines).length

/** The lines that stand in one column each. */
function cellLinesIn(columns: readonly Column[], later: readonly TextLine[]): CellLine[] {
  return later.flatMap(({ words, y, size }) =>
    partsOf(words).flatMap((part) => {
      const [column, other] = columns.filter((one) => isIn({ x0: part[0]!.x0, x1: part.at(-1)!.x1 }, one))
      return column && !other ? [{ words: part, column, y, size }] : []
    }),
  )
}

function partsOf(words: readonly LineWord[]): LineWord[][] {
  const parts: LineWord[][] = []
  for (const word of words)
    if (parts.length === 0 || word.isApart) parts.push([word])
    else parts.at(-1)!.push(word)
  return parts
}
