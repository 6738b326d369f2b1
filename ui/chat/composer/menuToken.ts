/** The word with which the user asks for a menu. */
export interface MenuToken {
  readonly menu: "slash" | "mention"
  /** Without its first character. */
  readonly query: string
  /** The text without the word, and the place where the word stood. */
  readonly rest: string
  readonly start: number
}

const LONGEST_TOKEN = 60

/** The "/" at the very start or the "@" at the start of a word that the caret stands in, or null. */
export function menuToken(text: string, caret: number): MenuToken | null {
  const start = wordStart(text, caret)
  const mark = text[start]
  const menu = mark === "@" ? "mention" : mark === "/" && start === 0 ? "slash" : null
  if (!menu || caret === start) return null
  const word = text.slice(start, start + LONGEST_TOKEN + 1).split(/\s/, 1)[0]!
  if (word.length > LONGEST_TOKEN) return null
  const before = text.slice(0, start)
  const after = text.slice(start + word.length)
  // One blank of the two around the word is enough.
  return { menu, query: word.slice(1), rest: before + after.replace(/^ /, ""), start }
}

/** Looks no further back than a token reaches: a pasted line may be very long. */
function wordStart(text: string, caret: number): number {
  let start = caret
  while (start > 0 && caret - start <= LONGEST_TOKEN && !/\s/.test(text[start - 1]!)) start--
  return start
}
