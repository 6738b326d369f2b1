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

/** The words of the runs that the changes stand in, with the new ones in their places. */
export function wordsOf(
  items: readonly PdfTextRun[],
  changes: readonly Replacement[],
  placeOf: (slices: readonly RunSlice[]) => Pick<Word, "letters" | "x0" | "x1">,
): Word[] {
  const wordAt = (text: string, lead: string, slices: readonly RunSlice[], changes: readonly Replacement[]): Word => {
    const [first, last] = [slices[0]!, slices.at(-1)!]
    const [from, to] = [
      { run: first.run, at: first.from },
      { run: last.run, at: last.to },
    ]
    return { text: clean(text), lead: lead.replace(/\s/g, " "), from, to, changes, ...placeOf(slices) }
  }
  const words: Word[] = []
  let lead = ""
  const keep = ({ run, from, to }: RunSlice) => {
    const text = items[run]!.str.slice(from, to)
    let end = 0
    for (const { 0: word, index } of text.matchAll(/\S+/g)) {
      const slice = { run, from: from + index, to: from + index + word.length }
      words.push(wordAt(word, lead + text.slice(end, index), [slice], []))
      lead = ""
      end = index + word.length
    }
    lead += text.slice(end)
  }
  let { run, at } = { run: changes[0]!.line.runs[0]!.run, at: 0 }
  for (const change of changes) {
    const slices = change.line.runs
    keep({ run, from: at, to: slices[0]!.from })
    words.push(wordAt(change.words.trim(), lead, slices, [change]))
    lead = ""
    run = slices.at(-1)!.run
    at = slices.at(-1)!.to
  }
  keep({ run, from: at, to: items[run]!.str.length })
  return words
}

/** Some programs write every hyphen as one that is only seen at the end of a line. */
const clean = (text: string): string => text.replaceAll("\u00ad", "-").replace(/\s/g, " ")

// As parts of the letters' size.
const COLUMN_GAP = 0.6
const WIDE_GAP = 1

/** Cells of a table can stand so close that they are read as one line. They don't move each other. */
export function columnsOf(words: readonly Word[], size: number): Word[][] {
  const gapBefore = (index: number) => (words[index]!.lead ? (words[index]!.x0 - words[index - 1]!.x1) / size : 0)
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

export function joined(words: readonly Word[]): Word {
  const [first, last] = [words[0]!, words.at(-1)!]
  return {
    ...first,
    text: words.reduce((whole, { text, lead }) => (whole && text ? whole + lead + text : whole + text), ""),
    to: last.to,
    x1: last.x1,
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
