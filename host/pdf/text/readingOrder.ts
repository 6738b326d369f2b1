import { FROM_THE_RIGHT, isMostlyRightToLeft } from "../../../common/textDirection.ts"
import { withSeenLetters } from "./letterNames.ts"
import { readingOf, type Surroundings } from "./lineReading.ts"
import { turn } from "./point.ts"
import type { PdfTextRun } from "./textRun.ts"

/** As the page draws it: from left to right in every script. */
export interface DrawnRun extends PdfTextRun {
  /** For each letter its place among the names, and where it begins and ends on the baseline, from that of the run on. */
  readonly letters: ArrayLike<number>
  readonly names: string | readonly string[]
}

/** What is drawn as one letter, with its place on the line. */
interface PlacedLetter {
  readonly text: string
  readonly x0: number
  readonly x1: number
  readonly run: PdfTextRun
  /** Nothing is drawn there. */
  readonly isRoom?: boolean
}

// As parts of the letters' size.
const BLANK = 0.102
const KERNING = 0.45
const CELL_GAP = 0.6
/** Between East Asian letters and numbers programs leave a little room: more in justified lines. */
const NARROW = 0.33
/** Korean has blanks, which some programs don't draw. */
const NARROW_IN_KOREAN = 0.22

/**
 * Most programs draw a line as it is read. Where one doesn't, its letters are put into their order by their places: in
 * scripts that are read from the right, and where a typeface lacked some letters, which are then drawn after all others.
 */
export function inReadingOrder(runs: readonly DrawnRun[]): PdfTextRun[] {
  const isPageFromRight = isMostlyRightToLeft(runs.map(({ str }) => str).join(" "))
  const lines: DrawnRun[][] = [[]]
  for (const run of runs) {
    const before = lines.at(-1)!.at(-1)
    if (before?.endsLine || before?.replaces || run.replaces || isElsewhere(before, run)) lines.push([])
    lines.at(-1)!.push(run)
  }
  let isTableFromRight = isPageFromRight
  return lines.flatMap((line, index) => {
    const next = () => seenTextOf(lines.slice(index + 1).find(hasText) ?? [])
    // On Hebrew and Arabic pages, browsers also draw lines from the left that are read from the right.
    const row = isPageFromRight && isTableFromRight ? [line] : cellsFromLeft(line)
    if (row.length > 1) {
      const around = { isPageFromRight, isRowFromRight: false, isCellFromLeft: true, next }
      return row.flatMap((cell) => lineInOrder(cell, around)).map((run) => ({ ...run, isFromRight: false }))
    }
    const cells = cellsFromRight(line)
    const read = lineInOrder(line, { isPageFromRight, isRowFromRight: isTableFromRight && cells > 1, next })
    const isFromRight = read.some((run) => run.isFromRight)
    // A single piece of text tells nothing of the table in which it may stand, but Hebrew and Arabic sentences end it.
    if (cells !== 1 ? hasText(line) : isFromRight && isSentence(line)) isTableFromRight = isFromRight
    return read
  })
}

const hasText = (line: readonly DrawnRun[]): boolean => line.some(({ str }) => str.trim())

/** Cells hardly ever have so many words on one line. */
const isSentence = (line: readonly DrawnRun[]): boolean =>
  line
    .map(({ str }) => str)
    .join("")
    .trim()
    .split(/\s+/).length > 4

const seenTextOf = (line: readonly DrawnRun[]): string =>
  line
    .flatMap(lettersOf)
    .sort((one, other) => one.x0 - other.x0)
    .map(({ text }) => text)
    .join("")

/** The answers of a form follow each other without an end of their lines. */
function isElsewhere(before: DrawnRun | undefined, run: DrawnRun): boolean {
  if (!before || before.angle !== run.angle) return before !== undefined
  return Math.abs(turn(before, -run.angle).y - turn(run, -run.angle).y) > Math.max(before.size, run.size)
}

/**
 * How many cells of a table stand on a line, each to the left of the one that was drawn before it; 0 for other lines. In
 * tables that are read from the right, rows can have numbers and foreign names alone.
 */
function cellsFromRight(line: readonly DrawnRun[]): number {
  let [start, end, cells] = [Number.POSITIVE_INFINITY, 0, 0]
  for (const run of line.filter(({ str }) => str.trim())) {
    const { x } = turn(run, -run.angle)
    const room = KERNING * run.size
    if (x + run.w < start - room) [start, cells] = [x, cells + 1]
    else if (Math.abs(x - end) > room) return 0
    end = x + run.w
  }
  return cells
}

/**
 * The cells of a table's row that has words from the right, when each was drawn to the right of the one before. Such a row
 * is read from the left, and each cell by itself.
 */
function cellsFromLeft(line: readonly DrawnRun[]): readonly (readonly DrawnRun[])[] {
  if (!line.some(({ str }) => FROM_THE_RIGHT.test(str))) return [line]
  const letters = line.map(lettersOf)
  const seen = letters.flat().sort((one, other) => one.x0 - other.x0)
  // Between two cells no blank is drawn. Those between words can be as wide in justified lines.
  const isBlankBehind = (end: number) => isBlank(seen.find(({ x0, x1 }) => x0 + x1 > 2 * end))
  const cells: DrawnRun[][] = [[]]
  let [start, end] = [Number.NEGATIVE_INFINITY, Number.NaN]
  for (const [index, run] of line.entries()) {
    const [first] = letters[index]!
    if (first) {
      const room = KERNING * run.size
      if (first.x0 > end + room && !isBlankBehind(end)) {
        cells.push([])
        start = end + room
      }
      // What looked like the room between two cells is filled later.
      if (first.x0 < start) return [line]
      const last = letters[index]!.findLast((letter) => !isBlank(letter))
      end = Math.max(end || first.x0, last?.x1 ?? first.x0)
    }
    cells.at(-1)!.push(run)
  }
  return cells
}

const isBlank = (letter: PlacedLetter | undefined): boolean => /\s/.test(letter?.text ?? "")

function lineInOrder(line: readonly DrawnRun[], around: Surroundings): PdfTextRun[] {
  const text = line.map(({ str }) => str).join("")
  if (line.some(({ str, letters }) => str.trim() && letters.length === 0)) return line.map(withoutLetters)
  const hasWordsFromRight = FROM_THE_RIGHT.test(text)
  if (!hasWordsFromRight && !isDrawnBackwards(line) && !WITH_ROOM.test(text))
    return line.map((run) => ({ ...withoutLetters(run), ...(around.isRowFromRight && { isFromRight: true }) }))
  // What only stretches an Arabic word has no name, and still leaves no gap in it.
  const named = line.flatMap(lettersOf).filter((letter) => letter.text || hasWordsFromRight)
  const letters = named.sort((one, other) => one.x0 - other.x0)
  const isEnd = line.at(-1)?.endsLine === true
  const isOver = (letter: PlacedLetter, index: number) => index > 0 && overlaps(letters[index - 1]!, letter)
  if (hasWordsFromRight)
    // Some programs draw words twice, to make them bold.
    return read(
      letters.filter((letter, index) => !isOver(letter, index) || letters[index - 1]!.text !== letter.text),
      isEnd,
      around,
    )
  // Elsewhere letters that lie on each other are no line: accents, fractions and words that are drawn twice.
  return letters.some(isOver) ? line.map(withoutLetters) : read(letters, isEnd, around)
}

const withoutLetters = ({ letters: _, names: __, ...run }: DrawnRun): PdfTextRun => run

const KOREAN = /\p{Script=Hangul}/u
const EAST_ASIAN = "[ー\\p{Script=Han}\\p{Script=Hiragana}\\p{Script=Katakana}\\p{Script=Hangul}]"
const WITH_ROOM = new RegExp(`${EAST_ASIAN}\\s|\\s${EAST_ASIAN}`, "u")

/** Whether a run goes back to a gap in what stands on its line already, or to the place just before that. */
function isDrawnBackwards(line: readonly DrawnRun[]): boolean {
  let [start, end, size] = [Number.POSITIVE_INFINITY, Number.NEGATIVE_INFINITY, 0]
  return line.some((run) => {
    if (run.letters.length === 0) return false
    const { x } = turn(run, -run.angle)
    const isBack = x < end - KERNING * Math.max(size, run.size) && x + run.w > start - BLANK * run.size
    ;[start, end, size] = [Math.min(start, x), x + run.w, run.size]
    return isBack
  })
}

/** Some signs share their room with the next one, such as the Chinese full stop with a bracket. */
const overlaps = (left: PlacedLetter, right: PlacedLetter): boolean =>
  left.x1 - right.x0 > 0.55 * Math.min(left.x1 - left.x0, right.x1 - right.x0) &&
  Boolean(left.text.trim() && right.text.trim())

/** With their accents, which several scripts share. */
const HEBREW_OR_ARABIC = /[\u0591-\u08ff]/

/** Accents and the like go with their letter. Where that is read from the right, they are drawn before it. */
function lettersOf({ letters, names, ...run }: DrawnRun): PlacedLetter[] {
  const { x } = turn(run, -run.angle)
  const placed: PlacedLetter[] = []
  let early = ""
  for (let at = 0; at < letters.length; at += 3) {
    const [x0, x1] = [letters[at + 1]!, letters[at + 2]!]
    const text = withSeenLetters(names[letters[at]!]!)
    const isAccent = /^\p{M}/u.test(text) || x1 === x0
    const last = placed.at(-1)
    if (isAccent && HEBREW_OR_ARABIC.test(text)) early += text
    else if (isAccent && last)
      placed[placed.length - 1] = { ...last, text: last.text + text, x1: Math.max(last.x1, x + x1) }
    else {
      placed.push({ text: text + early, x0: x + x0, x1: x + x1, run })
      early = ""
    }
  }
  if (early) placed.push({ text: early, x0: x, x1: x, run })
  return placed
}

/** The runs of a line whose letters come as they stand on the page, from the left. */
function read(letters: readonly PlacedLetter[], endsLine: boolean, around: Surroundings): PdfTextRun[] {
  const placed = withBlanks(letters)
  const isCellGap = (index: number) =>
    isWide(placed[index]!) && [index - 1, index + 1].every((beside) => placed[beside]!.text.trim())
  const visual = placed.map(({ text }, index) => (isCellGap(index) ? "\t" : (text[0] ?? " "))).join("")
  const { pieces, isFromRight } = readingOf(visual, around)
  const runs: PdfTextRun[] = []
  for (const { from, to, isBackwards } of pieces) {
    const piece = placed.slice(from, to)
    for (const part of isBackwards ? partsOf(piece.toReversed()) : partsOf(piece)) {
      const { run } = part[0]!
      const x0 = Math.min(...part.map((letter) => letter.x0))
      const x1 = Math.max(...part.map((letter) => letter.x1))
      const text = part.map((letter) => letter.text).join("")
      const place = turn({ x: x0, y: turn(run, -run.angle).y }, run.angle)
      runs.push({
        ...run,
        ...place,
        str: text,
        w: x1 - x0,
        endsLine: false,
        goesOn: true,
        isFromRight,
        hasLateLetters: !isBackwards,
      })
    }
  }
  const last = runs.pop()
  return last ? [...runs, { ...last, goesOn: false, endsLine }] : []
}

/** Room between letters is a blank, as far as there is none yet. */
function withBlanks(letters: readonly PlacedLetter[]): PlacedLetter[] {
  const hasBlanks = letters.some(({ text }) => !text.trim())
  return letters.flatMap((letter, index) => {
    const before = letters[index - 1]
    const gap = before ? (letter.x0 - before.x1) / letter.run.size : 0
    if (!before || gap < BLANK) return letter
    const isBesideBlank = !(before.text.trim() && letter.text.trim())
    const beside = `${before.text} ${letter.text}`
    const narrow = KOREAN.test(beside) && !hasBlanks ? NARROW_IN_KOREAN : NARROW
    if (gap < (isBesideBlank ? CELL_GAP : WITH_ROOM.test(beside) ? narrow : 0)) return letter
    return [{ text: " ", x0: before.x1, x1: letter.x0, run: before.run, isRoom: true }, letter]
  })
}

const isWide = ({ isRoom, x0, x1, run }: PlacedLetter): boolean => !!isRoom && x1 - x0 > CELL_GAP * run.size

/**
 * Divided where the letters change their size, line or kind, at the room between the cells of a table, and behind blanks
 * that belong to the words before.
 */
function partsOf(letters: readonly PlacedLetter[]): PlacedLetter[][] {
  const parts: PlacedLetter[][] = []
  for (const letter of letters) {
    const last = parts.at(-1)?.at(-1)
    const isAlike =
      last &&
      Math.abs(last.run.y - letter.run.y) < 0.5 &&
      Math.abs(last.run.size - letter.run.size) < 0.1 &&
      last.run.isMonospaced === letter.run.isMonospaced
    const isBehindBlank = parts.length === 1 && letter.text.trim() && !parts[0]!.some(({ text }) => text.trim())
    if (isAlike && !isWide(last) && !isWide(letter) && !isBehindBlank) parts.at(-1)!.push(letter)
    else parts.push([letter])
  }
  return parts
}
