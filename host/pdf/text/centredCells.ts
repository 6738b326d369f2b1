import { areOneText } from "./foldText.ts"
import { isIn } from "./lateCells.ts"
import { areNextLines, hasCells, type LineWord, type TextLine, WIDE } from "./textLines.ts"

/** As a part of the letters' size. */
const SAME_HEIGHT = 0.2

const WORD = new RegExp(`\\p{L}{3}|${WIDE.source}`, "u")

/**
 * The lines of a page, with what belongs to a row of a table on one line where a cell of several lines stands beside others
 * of one: they are as high as its middle.
 */
export function withCentredCells(lines: readonly TextLine[]): TextLine[] {
  const read: TextLine[] = []
  for (let index = 0; index < lines.length; index++) {
    const [before, line] = [read.at(-1), lines[index]!]
    const isHigher = before && line.y > before.y + SAME_HEIGHT * line.size && line.angle === before.angle
    if (isHigher && line.x0 > before.x1) {
      const cell = cellFrom(lines, index, 1)
      const other = cellFrom(read, read.length - 1, -1)
      if (isCentred(cell, before, lines)) {
        read.splice(-1, 1, inOne([before], cell))
        index += cell.length - 1
        continue
      }
      if (isCentred(other, line, lines)) {
        read.splice(-other.length, other.length, inOne(other.reverse(), [line]))
        continue
      }
    }
    read.push(line)
  }
  return read
}

/** The lines that stand one next to the other, from one on. */
function cellFrom(lines: readonly TextLine[], from: number, direction: 1 | -1): TextLine[] {
  const cell = [lines[from]!]
  for (let index = from + direction; lines[index]; index += direction) {
    const line = lines[index]!
    if (!areNextLines(line, cell.at(-1)!) || line.angle !== cell[0]!.angle) break
    cell.push(line)
  }
  return cell
}

const stepOf = ([one, other]: readonly TextLine[]): number => Math.abs(one!.y - other!.y) / one!.size

function isCentred(cell: readonly TextLine[], beside: TextLine, lines: readonly TextLine[]): boolean {
  // Fractions and matrices are no cells, nor are programs beside what they draw.
  const isText = cell.some(({ words }) => words.some(({ text }) => WORD.test(text)))
  if (cell.length < 2 || !isText || cell.some((line) => line.isMonospaced || hasCells(line))) return false
  const middle = (cell[0]!.y + cell.at(-1)!.y) / 2
  if (Math.abs(middle - beside.y) > SAME_HEIGHT * beside.size) return false
  // Lists and addresses that stand side by side have other lines close by.
  const near = 1.25 * stepOf(cell) * beside.size
  return !lines.some((line) => line.y !== beside.y && Math.abs(line.y - beside.y) < near && isIn(line, beside))
}

function inOne(left: readonly TextLine[], right: readonly TextLine[]): TextLine {
  const [line] = left.length > 1 ? right : left
  const words = [left, right].flatMap((cell, side) => {
    if (cell.length === 1) return cell[0]!.words.map((word, index) => (side > 0 && index === 0 ? apart(word) : word))
    const column = { x0: Math.min(...cell.map(({ x0 }) => x0)), x1: Math.max(...cell.map(({ x1 }) => x1)) }
    return cell.flatMap((one, at) =>
      one.words.map((word, index) => {
        if (index > 0 || at === 0) return { ...word, ...column, ...(side > 0 && index === 0 && apart(word)) }
        const isOneText = areOneText(cell[at - 1]!.words.at(-1)!.text.at(-1)!, word.text[0]!)
        return { ...word, ...column, gap: isOneText ? "" : " " }
      }),
    )
  })
  const reach = Math.max(...[left, right].map((cell) => Math.abs(cell[0]!.y - cell.at(-1)!.y) / 2), line!.reach)
  return {
    ...line!,
    words,
    reach,
    indent: left[0]!.indent,
    x0: left[0]!.x0,
    x1: Math.max(...right.map(({ x1 }) => x1)),
  }
}

const apart = (word: LineWord): LineWord => ({ ...word, gap: " ", isApart: true })
