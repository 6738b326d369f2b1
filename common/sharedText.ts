/** What the shared state of a document is called in which its text lies, or the messages of a shared chat. */
export const SHARED_TEXT = "content"
export const SHARED_CHAT_ARRAY = "pmr-chat"

/** One change of a text: so many characters taken out at a place, and a text put there. */
export interface Splice {
  readonly at: number
  readonly remove: number
  readonly insert: string
}

/** The one change that turns a text into another: everything between their common beginning and common end. */
export function spliceBetween(before: string, after: string): Splice {
  const shorter = Math.min(before.length, after.length)
  let start = 0
  while (start < shorter && before[start] === after[start]) start++
  let end = 0
  while (end < shorter - start && before[before.length - 1 - end] === after[after.length - 1 - end]) end++
  // A shared text that is cut inside a character keeps two broken halves.
  if (start > 0 && isFirstHalf(before, start - 1)) start--
  if (end > 0 && isSecondHalf(before, before.length - end)) end--
  return { at: start, remove: before.length - end - start, insert: after.slice(start, after.length - end) }
}

const isFirstHalf = (text: string, at: number): boolean => (text.charCodeAt(at) & 0xfc00) === 0xd800
const isSecondHalf = (text: string, at: number): boolean => (text.charCodeAt(at) & 0xfc00) === 0xdc00
