import type { RunSlice } from "../text/findOnPage.ts"
import type { PdfTextRun } from "../text/textRun.ts"
import type { CharacterPlace } from "./patch.ts"
import type { Replacement } from "./replaceText.ts"

/** A word of the line, or new words in the place of old ones. */
export interface Word {
  readonly text: string
  /** The blanks before it. */
  readonly lead: string
  readonly from: CharacterPlace
  readonly to: CharacterPlace
  /** Those that the page has there. */
  readonly letters: readonly number[]
  readonly x0: number
  readonly x1: number
  readonly changes: readonly Replacement[]
  /** Whether it has other words in it that can't be told from the new ones. */
  readonly holdsOthers?: boolean
}

/** The words of some runs, with the new ones in their places. */
export function wordsOf(
  items: readonly PdfTextRun[],
  runs: readonly number[],
  changes: readonly Replacement[],
  placeOf: (slices: readonly RunSlice[]) => Pick<Word, "letters" | "x0" | "x1">,
): Word[] {
  const starts = new Map<number, number>()
  let text = ""
  for (const run of runs) {
    starts.set(run, text.length)
    text += items[run]!.str
  }
  const slicesOf = (from: number, to: number): RunSlice[] =>
    runs
      .map((run) => {
        const start = starts.get(run)!
        return { run, from: Math.max(0, from - start), to: Math.min(items[run]!.str.length, to - start) }
      })
      .filter((slice) => slice.to > slice.from)
  const words: Word[] = []
  let end = 0
  const add = (word: string, slices: readonly RunSlice[], changes: readonly Replacement[]) => {
    const [first, last] = [slices[0]!, slices.at(-1)!]
    const lead = text.slice(end, starts.get(first.run)! + first.from).replace(/\s/g, " ")
    const [from, to] = [
      { run: first.run, at: first.from },
      { run: last.run, at: last.to },
    ]
    words.push({ text: clean(word), lead, from, to, changes, ...placeOf(slices) })
    end = starts.get(last.run)! + last.to
  }
  const keep = (to: number) => {
    const from = end
    for (const { 0: word, index } of text.slice(from, to).matchAll(/\S+/g))
      add(word, slicesOf(from + index, from + index + word.length), [])
  }
  for (const change of changes) {
    const [first] = change.line.runs
    keep(starts.get(first!.run)! + first!.from)
    add(change.words.trim(), change.line.runs, [change])
  }
  keep(text.length)
  return words
}

/** Some programs write every hyphen as one that is only seen at the end of a line. */
const clean = (text: string): string => text.replaceAll("\u00ad", "-").replace(/\s/g, " ")

// As parts of the letters' size.
const COLUMN_GAP = 0.6
const WIDE_GAP = 1

/** Cells of a table can stand so close that they are read as one line. They don't move each other. */
export function columnsOf(words: readonly Word[], size: number): Word[][] {
  const gapBefore = (index: number) => {
    const [before, word] = [words[index - 1]!, words[index]!]
    return word.lead ? Math.max(word.x0 - before.x1, before.x0 - word.x1) / size : 0
  }
  const gaps = words.map((_, index) => (index > 0 ? gapBefore(index) : 0))
  const usual = Math.min(...gaps.filter((gap) => gap > 0))
  const isOnly = gaps.filter((gap) => gap > 0).length === 1
  const columns: Word[][] = []
  for (const [index, word] of words.entries()) {
    const gap = gaps[index]!
    const isNew = index === 0 || gap > WIDE_GAP || (gap > COLUMN_GAP && (isOnly || gap > 1.6 * usual))
    if (isNew) columns.push([word])
    else columns.at(-1)!.push(word)
  }
  return columns
}

/** Where words begin and end on their line, whichever of them is read first. */
export const spanOf = (words: readonly Word[]): Pick<Word, "x0" | "x1"> => ({
  x0: Math.min(...words.map(({ x0 }) => x0)),
  x1: Math.max(...words.map(({ x1 }) => x1)),
})

export function joined(words: readonly Word[]): Word {
  const [first, last] = [words[0]!, words.at(-1)!]
  return {
    ...first,
    text: words.reduce((whole, { text, lead }) => (whole && text ? whole + lead + text : whole + text), ""),
    to: last.to,
    ...spanOf(words),
    letters: words.flatMap(({ letters }) => letters),
    changes: words.flatMap(({ changes }) => changes),
    holdsOthers: words.length > 1,
  }
}

/** In a picture, nobody knows where the letters of a word stand. */
export function wholeWordsOf(words: readonly Word[]): Word[] {
  const whole: Word[][] = []
  for (const word of words)
    if (word.lead || whole.length === 0) whole.push([word])
    else whole.at(-1)!.push(word)
  return whole.map(joined)
}
