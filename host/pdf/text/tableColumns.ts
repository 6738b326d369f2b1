import { APART, type LineWord, type TextLine } from "./textLines.ts"

// Where cells of a table are empty, nothing in its text tells which column a figure belongs to. So the words of such
// tables are put into the columns that the page shows: strips with white space between them from top to bottom.

interface Column {
  readonly x0: number
  readonly x1: number
}

/** The rows of all tables as they are read, by their lines. */
export function rowsIn(lines: readonly TextLine[]): ReadonlyMap<TextLine, string> {
  const rows = new Map<TextLine, string>()
  for (let first = 0; first < lines.length; first++) {
    if (!hasCells(lines[first]!)) continue
    const block = blockFrom(lines, first)
    // Above the columns may stand a heading for several of them.
    for (const skipped of [0, 1, 2]) {
      const table = block.slice(skipped)
      const full = table.filter(hasCells)
      if (full.length < (skipped > 0 ? 3 : 2)) break
      const columns = columnsOf(full)
      if (!columns) continue
      if (columns.length === 0) break
      const hasGaps = full.some(({ words }) => columns.some((column) => !words.some((word) => isIn(word, column))))
      const isRow = ({ x1 }: TextLine) => x1 > columns[1]!.x0
      for (const line of table.filter(isRow))
        rows.set(line, hasGaps ? rowOf(line, columns) : line.indent + joined(line.words))
      break
    }
    first += block.length - 1
  }
  return rows
}

const hasCells = ({ words }: TextLine): boolean => words.some(({ isApart }) => isApart)

/** The lines that may belong to the table that begins with the first one. */
function blockFrom(lines: readonly TextLine[], first: number): TextLine[] {
  const block = [lines[first]!]
  let [x0, x1, y] = [block[0]!.x0, block[0]!.x1, block[0]!.y]
  let length = 1
  for (const line of lines.slice(first + 1)) {
    const { size, angle } = block[0]!
    const isBelow = line.y < y + size / 2 && y - line.y < 3 * size
    if (line.angle !== angle || !isBelow) break
    if (hasCells(line)) {
      ;[x0, x1, y] = [Math.min(x0, line.x0), Math.max(x1, line.x1), line.y]
      length = block.length + 1
    } else if (line.x1 - line.x0 > (x1 - x0) / 2) break
    block.push(line)
  }
  return block.slice(0, length)
}

const isIn = (word: Column, column: Column): boolean => word.x0 < column.x1 && word.x1 > column.x0

const FEW = 4

/** Nothing when the lines have none in common, as in a text that fills its lines; none when nobody could tell them. */
function columnsOf(lines: readonly TextLine[]): readonly Column[] | undefined {
  const strips: Column[] = []
  for (const { x0, x1 } of lines.flatMap(({ words }) => words).sort((a, b) => a.x0 - b.x0)) {
    const last = strips.at(-1)
    if (last && x0 < last.x1) strips[strips.length - 1] = { x0: last.x0, x1: Math.max(last.x1, x1) }
    else strips.push({ x0, x1 })
  }
  const columns = [...strips]
  const wordsIn = (column: Column, { words }: TextLine) => words.filter((word) => isIn(word, column))
  const isFilled = (column: Column, line: TextLine) => wordsIn(column, line).length > 0
  const hasOneCellEach = (column: Column) =>
    lines.every((line) => wordsIn(column, line).every(({ isApart }, index) => index === 0 || !isApart))
  const joinWhere = (areOne: (left: Column, right: Column, next?: Column) => boolean) => {
    for (let at = 0; at < columns.length - 1; ) {
      const [left, right] = [columns[at]!, columns[at + 1]!]
      if (areOne(left, right, columns[at + 2])) columns.splice(at, 2, { x0: left.x0, x1: right.x1 })
      else at++
    }
  }
  // A heading can stand on the left of its column, and the figures on the right.
  const [heading, ...others] = lines
  const isHeadingOf = (one: Column, figures: Column) =>
    isFilled(one, heading!) &&
    !isFilled(figures, heading!) &&
    !others.some((line) => isFilled(one, line)) &&
    others.every(({ words }) => words.every((word, index) => !isIn(word, figures) || index === 0 || word.isApart))
  joinWhere((left, right) => isHeadingOf(left, right) || isHeadingOf(right, left))
  // So do the words of one cell, such as "New York", unless another line has a cell for each.
  const areOneCell = (left: Column, right: Column) =>
    hasOneCellEach({ x0: left.x0, x1: right.x1 }) &&
    lines.some(({ words }) =>
      words.some((word, index) => !word.isApart && isIn(word, right) && index > 0 && isIn(words[index - 1]!, left)),
    )
  let isClear = true
  joinWhere((left, right, next) => {
    const areOne = areOneCell(left, right)
    // Cells can stand so close that words in the middle could belong to either side.
    if (areOne && next && areOneCell(right, next) && !hasOneCellEach({ x0: left.x0, x1: next.x1 })) isClear = false
    return areOne
  })
  if (!isClear) return []
  // One wide line of a text would put its own words into columns.
  const isShared = columns.every((column) => {
    const filled = lines.filter((line) => isFilled(column, line))
    return filled.length > 1 || filled[0] === heading
  })
  // Two lines of a text can have blanks in the same place by chance.
  const room = lines.length < FEW ? APART * heading!.size : 0
  const isParted = columns.every(({ x0 }, index) => index === 0 || x0 - columns[index - 1]!.x1 >= room)
  return columns.every(hasOneCellEach) && isShared && isParted ? columns : undefined
}

function rowOf({ words }: TextLine, columns: readonly Column[]): string {
  const cells: LineWord[][] = columns.map(() => [])
  for (const word of words)
    cells[
      Math.max(
        0,
        columns.findLastIndex(({ x0 }) => x0 < word.x1),
      )
    ]!.push(word)
  return cells.map(joined).join(" | ").trimEnd()
}

export const joined = (words: readonly LineWord[]): string =>
  words.map(({ text, gap }, index) => (index === 0 ? text : gap + text)).join("")
