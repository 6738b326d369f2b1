// Which way a text runs, for files whose programs don't find it out themselves.

const SCRIPTS = ["Arabic", "Hebrew", "Syriac", "Thaana", "Nko", "Adlam"]
/** With the invisible mark by which people set the direction themselves. */
const RIGHT = `[${SCRIPTS.map((script) => `\\p{Script=${script}}`).join("")}\\u200f]`
const LEFT = `(?!${RIGHT})\\p{L}`

/** Something that is written from right to left. */
export const FROM_THE_RIGHT = new RegExp(RIGHT, "u")

/**
 * Whether a paragraph runs from right to left. Its first letter decides, but where most text runs so, a paragraph may
 * also begin with a foreign name.
 */
export function isRightToLeft(text: string, isMostText = false): boolean {
  const first = /[\p{L}\u200f]/u.exec(text)?.[0]
  if (first === undefined) return isMostText
  if (FROM_THE_RIGHT.test(first)) return true
  const last = /\p{L}\P{L}*$/u.exec(text)?.[0] ?? ""
  return isMostText && (FROM_THE_RIGHT.test(last) || isMostlyRightToLeft(text))
}

// They are hardly ever in the language of the text.
const CODE_AND_ADDRESSES = /```.*?```|`[^`\n]*`|\]\([^()\n]*\)|https?:\S+/gs

const ENOUGH_TO_TELL = 100_000

/** Of a whole document, which may be Markdown. */
export function isMostlyRightToLeft(text: string): boolean {
  if (!FROM_THE_RIGHT.test(text)) return false
  const letters = text.slice(0, ENOUGH_TO_TELL).replace(CODE_AND_ADDRESSES, "").match(/\p{L}/gu) ?? []
  return letters.filter((letter) => FROM_THE_RIGHT.test(letter)).length > letters.length / 2
}

/**
 * Whether a sentence runs from right to left, or a text that begins with it. Its words decide, but for foreign names, which
 * begin with a capital.
 */
export function isSentenceFromTheRight(text: string): boolean {
  if (!FROM_THE_RIGHT.test(text)) return false
  const { right, left } = countWords(text)
  return right > 0 && right >= left
}

export type Direction = "rtl" | "ltr"

/** Which way a paragraph of sentences runs. Names and short lines, of which other texts are full, are none. */
export function directionOfSentences(text: string): Direction | undefined {
  const { right, left } = countWords(text)
  if (right >= left) return right >= (runsWholly("rtl", text) ? 3 : 8) ? "rtl" : undefined
  return left >= 8 ? "ltr" : undefined
}

/** Whether all words of a text run this way. Behind the first one from the right, foreign names may stand. */
export function runsWholly(direction: Direction, text: string): boolean {
  const { right, left, all } = countWords(text)
  return direction === "rtl" ? left === 0 && isRightToLeft(text) : right === 0 && all > 0
}

/** `left`: without names, which have a capital, and without files and addresses. */
function countWords(text: string): Readonly<Record<"right" | "left" | "all", number>> {
  const words = text.replace(CODE_AND_ADDRESSES, " ").match(/\S*[@.]\p{L}\S*|\p{L}[\p{L}\p{M}]*/gu) ?? []
  const right = words.filter((word) => FROM_THE_RIGHT.test(word)).length
  const left = words.filter((word) => /^[\p{Ll}\p{M}]+$/u.test(word)).length
  return { right, left, all: words.length }
}

export interface Stretch {
  readonly text: string
  readonly rightToLeft: boolean
}

// Of words, and of letters in one. Longer stretches would be too deep for the search, and are cut into several.
const MOST = 1000

/** Words of one direction with all between them, the numbers behind them and brackets that open among them. */
const wordsOf = (own: string, other: string): RegExp => {
  const any = (characters: string) => `(?!${other})${characters}`
  const word = `(?:${any("[\\p{L}\\p{M}\\p{N}]")}){1,${MOST}}[+#%]*`
  const inBrackets = `\\((?:${any("[^()]")})*\\)`
  // The brackets around them end with them.
  const between = `(?:[^()\\p{L}\\p{M}\\p{N}\\u200f]|(?<!\\([^()]*)\\))*?`
  return new RegExp(`(${own}[+#%]*(?:${between}(?:${inBrackets}|${word})){0,${MOST}})`, "u")
}
const leftWords = wordsOf(LEFT, RIGHT)
const rightWords = wordsOf(RIGHT, LEFT)

/** Cuts a text of a paragraph where its direction changes. Signs and numbers on their own run as the paragraph does. */
export function stretchesOf(text: string, rightToLeft: boolean): Stretch[] {
  const parts = text.split(rightToLeft ? leftWords : rightWords)
  const stretches = parts.map((part, index) => ({ text: part, rightToLeft: (index % 2 === 1) !== rightToLeft }))
  return parts.length === 1 ? stretches : stretches.filter((stretch) => stretch.text)
}
