import type { Place, Secret } from "./hiddenText.ts"

const MIN_LENGTH = 12
/** So much of a word shows what kind it is. */
const ENOUGH_LENGTH = 40
/** Between two lines, with what may stand before the second. */
const MAX_BREAK = 10

/** Words and the signs that hold them together in keys. Without a limit, finding a very long one takes long. */
const LONG_WORDS = new RegExp(`[\\w./+=~-]{${MIN_LENGTH},4000}`, "g")

export const lettersOf = (text: string): string => text.replace(/\\[nrt]|[^A-Za-z0-9]+/g, "")

/**
 * Long keys are broken into lines, cut off at the end of an excerpt, and lose signs that are taken for markup. So a long
 * word that stands anywhere in a key is a part of it, if it looks as if nobody had made it up.
 */
export function partsOfKeys(text: string, secrets: readonly Secret[]): Place[] {
  const keys = secrets.filter(({ letters }) => letters.length >= MIN_LENGTH)
  const letters = keys.map((key) => key.letters).join(" ")
  const found: (Place & { end: number })[] = []
  for (const { 0: long, index } of letters ? text.matchAll(LONG_WORDS) : []) {
    if (!letters.includes(lettersOf(long).slice(-MIN_LENGTH))) continue
    // In JSON, a letter stands for the end of the line before.
    const first = text[index - 1] === "\\" ? 1 : 0
    const words = [...long.slice(first).matchAll(/[A-Za-z0-9]+/g)]
    let part = words.join("")
    // The name of the key may stand before it.
    for (const word of words) {
      if (part.length < MIN_LENGTH) break
      const key = isRandom(part.slice(0, ENOUGH_LENGTH)) && keys.find((one) => one.letters.includes(part))
      if (key) {
        const last = words.at(-1)!
        const start = index + first + word.index
        const end = index + first + last.index + last[0].length
        const before = found.at(-1)
        const isNear = before && start - before.end <= MAX_BREAK
        // The lines of a key are one place.
        if (isNear && key.letters.includes(lettersOf(text.slice(before.start, end)))) before.end = end
        else found.push({ ...key, start, end })
        break
      }
      part = part.slice(word[0].length)
    }
  }
  return found
}

/** Small letters, capitals and digits take turns in it more often than in names. */
const isRandom = (text: string): boolean =>
  (text.match(/[a-z](?=[A-Z\d])|[A-Z](?=\d|[A-Z][a-z])|\d(?=[A-Za-z])/g)?.length ?? 0) * 4 >= text.length
