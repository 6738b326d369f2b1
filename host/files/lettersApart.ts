// Macs store "é" in names as an "e" and its sign, and so do some programs in texts. Nobody sees a difference.

const SIGNS = String.raw`[\u0300-\u036f\u3099\u309a]`
const SYLLABLE = String.raw`[\u1100-\u1112][\u1161-\u1175][\u11a8-\u11c2]?`
const APART = new RegExp(`${SYLLABLE}|[^]${SIGNS}+`, "g")
const SEEMS_APART = new RegExp(`${SIGNS}|[\u1100-\u1112]`)

/** The same letters in one piece. */
export const joined = (text: string): string => (SEEMS_APART.test(text) ? text.normalize("NFC") : text)

interface Range {
  readonly start: number
  readonly end: number
}

/** What `find` finds in a text, or otherwise in its letters in one piece: the places are those in the text itself. */
export function findJoined<R extends Range>(
  text: string,
  wanted: string,
  find: (text: string, wanted: string) => readonly R[],
): readonly Range[] {
  const found = find(text, wanted)
  if (found.length > 0 || !(SEEMS_APART.test(text) || SEEMS_APART.test(wanted))) return found
  const places: number[] = []
  let whole = ""
  const take = (part: string, start: number, step: number) => {
    for (let at = 0; at < part.length; at++) places.push(start + at * step)
    whole += part
  }
  let taken = 0
  for (const { 0: letter, index } of text.matchAll(APART)) {
    take(text.slice(taken, index), taken, 1)
    take(letter.normalize("NFC"), index, 0)
    taken = index + letter.length
  }
  take(text.slice(taken), taken, 1)
  places.push(text.length)
  return find(whole, wanted.normalize("NFC")).map(({ start, end }) => ({ start: places[start]!, end: places[end]! }))
}
