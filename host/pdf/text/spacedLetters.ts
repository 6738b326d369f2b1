/** What the reader tells of the letters of a run. */
interface Letters {
  /** Their texts, and blanks for the room between them. */
  readonly names: string | readonly string[]
  /** For each letter its place among the names, and where it begins and ends on the baseline. */
  readonly letters: ArrayLike<number>
}

interface Letter {
  readonly text: string
  /** The room before it; endless where a blank is drawn there. */
  readonly gap: number
  /** The places of what the reader took for blanks there. */
  readonly rooms: readonly number[]
}

const SINGLE_LETTERS = /(?<!\S)\S\s+\S\s+\S(?!\S)/
const THREE_LETTERS = /\p{L}.*\p{L}.*\p{L}/su
// As parts of the letters' size.
const WIDER = 0.15
const APART = 0.08

/**
 * The text of a run. Letters that are set apart, as in many titles, have room between them that the reader takes for
 * blanks. Only wider room is one.
 */
export function withWordsClosed(text: string, { names, letters }: Letters, size: number): string {
  if (!SINGLE_LETTERS.test(text)) return text
  const room = roomBetween({ names, letters })
  const isSetApart = room > APART * size
  const stretches = stretchesOf({ names, letters }, isSetApart)
  const closed = new Set<number>()
  for (const [index, stretch] of stretches.entries()) {
    const wide = (isSetApart ? room : Math.min(...stretch.slice(1).map(({ gap }) => gap))) + WIDER * size
    const words: Letter[][] = []
    for (const letter of stretch)
      if (words.length > 0 && letter.gap < wide) words.at(-1)!.push(letter)
      else words.push([letter])
    // At its ends are ordinary words. Where the room beside them is no wider, it is that between words.
    const own = words.slice(index > 0 ? 1 : 0, index < stretches.length - 1 ? -1 : undefined)
    const spaced = own.filter((word) => word.length > 1).flat()
    // Single digits may stand in columns.
    if (!THREE_LETTERS.test(spaced.map((letter) => letter.text).join(""))) continue
    for (const { gap, rooms } of spaced)
      if (gap < wide || gap === Number.POSITIVE_INFINITY) for (const room of rooms) closed.add(room)
  }
  return [...names].filter((_, index) => !closed.has(index)).join("")
}

/** Between most letters of a line. Typefaces move some together, such as W and A. */
function roomBetween({ names, letters }: Letters): number {
  const isLetter = (at: number) => /\p{L}/u.test(names[letters[at]!]!)
  const gaps: number[] = []
  for (let at = 3; at < letters.length; at += 3)
    if (isLetter(at - 3) && isLetter(at)) gaps.push(letters[at + 1]! - letters[at - 1]!)
  return gaps.sort((one, other) => one - other)[gaps.length >> 1] ?? 0
}

/** Letters with room between all of them. */
function stretchesOf({ names, letters }: Letters, isSetApart: boolean): Letter[][] {
  const stretches: Letter[][] = [[]]
  let isBehindBlank = true
  let rooms: number[] = []
  for (let at = 0; at < letters.length; at += 3) {
    const place = letters[at]!
    if (at > 0 && place - letters[at - 3]! > 1) rooms.push(place - 1)
    const text = names[place]!
    if (text.trim()) {
      const gap = isBehindBlank ? Number.POSITIVE_INFINITY : letters[at + 1]! - letters[at - 1]!
      const letter = { text, gap, rooms }
      if (isBehindBlank || rooms.length > 0 || isSetApart) stretches.at(-1)!.push(letter)
      else stretches.push([letter])
      rooms = []
    }
    isBehindBlank = !text.trim()
  }
  return stretches
}
