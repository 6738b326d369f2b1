import { areOneText } from "./foldText.ts"
import { joined, rowsIn } from "./tableColumns.ts"
import { linesIn, type TextLine } from "./textLines.ts"
import type { PdfTextRun } from "./textRun.ts"

/**
 * The runs as they are read: one blank between two words, however wide the line was drawn, and marks between the columns
 * of tables with empty cells. The lines of a paragraph can be put together, so that wording is found that runs over them.
 */
export function readableText(runs: readonly PdfTextRun[], joinsLines = false): string {
  const drawn = linesIn(runs)
  const rows = rowsIn(drawn)
  const lines = drawn.filter((line) => rows.get(line) !== "")
  if (!joinsLines) return lines.map((line) => rows.get(line) ?? line.indent + joined(line.words)).join("\n")

  let text = ""
  for (const [index, line] of lines.entries()) {
    const row = rows.get(line)
    const before = lines[index - 1]
    const hasRoom = text.length - text.lastIndexOf("\n") < LONGEST
    const goesOn = before && !row && !rows.has(before) && hasRoom && isSameParagraph(lines, index)
    const words = row ?? joined(line.words)
    if (!goesOn) text += `${text && "\n"}${row ? "" : line.indent}${words}`
    else if (DIVIDED.test(text) && /^\p{Ll}/u.test(words) && !/^(?:and|bis|oder|or|sowie|to|und)\b/.test(words))
      text = text.replace(DIVIDED, "") + words
    else text += (areOneText(text.at(-1) ?? "", words[0] ?? "") ? "" : " ") + words
  }
  return text
}

/** Of longer lines read_file shows only the beginning. */
const LONGEST = 1800

const DIVIDED = /(?<=\p{L})[-\u00ad\u2010]$/u
const NEW_POINT = /^(?:•|[^\p{L}\p{N}("'„“«]\s|\(?(?:\d+|\p{L})[.)]\s|\d+(?:\.\d+)+\s)/u

/** Whether the line goes on from the one before it, on which its first word had no more room. */
function isSameParagraph(lines: readonly TextLine[], index: number): boolean {
  const [before, line] = [lines[index - 1]!, lines[index]!]
  const step = stepOf(before, line)
  if (step === undefined || NEW_POINT.test(joined(line.words))) return false
  let right = Math.max(before.x1, line.x1)
  let least = step
  // The lines around them tell how wide the text is and how close its lines are.
  for (const direction of [-1, 1])
    for (let at = direction < 0 ? index - 1 : index; Math.abs(at - index) < NEAR; at += direction) {
      const [upper, lower] = direction < 0 ? [lines[at - 1], lines[at]] : [lines[at], lines[at + 1]]
      const next = upper && lower && stepOf(upper, lower)
      if (next === undefined) break
      least = Math.min(least, next)
      right = Math.max(right, upper!.x1, lower!.x1)
    }
  const [first] = line.words
  return step < 1.2 * least && before.x1 + 0.2 * line.size + first!.x1 - first!.x0 > right
}

const NEAR = 12

/** How far below another line one stands; nothing when they can't belong to one text. */
function stepOf(upper: TextLine, lower: TextLine): number | undefined {
  const step = upper.y - lower.y
  if (upper.isMonospaced || lower.isMonospaced) return undefined
  const isAlike = upper.angle === lower.angle && Math.abs(upper.size - lower.size) < 0.05 * upper.size
  const isNear = step > 0.5 * upper.size && step < 2.5 * upper.size && lower.x0 < upper.x1 && lower.x1 > upper.x0
  return isAlike && isNear ? step : undefined
}
