import type { Place, Secret } from "./hiddenText.ts"

const MIN_LENGTH = 12
/** Signs between two letters of a key, as where a line ends, a string with it, and the next one begins further in. */
const MAX_BREAK = 60
/** Addresses of one service have much in common. */
const MAX_ALIKE = 20

/** Words and the signs that hold them together in keys. Without a limit, finding a very long one takes long. */
const LONG_WORDS = new RegExp(`[\\w./:@+=~-]{${MIN_LENGTH},4000}`, "g")
const CUT = /[_+/=~-]?(?:…|\.{3}|>?\s*$)/my
/** Ends what may well be known of an address, a token or JSON, such as a host. */
const END_OF_PART = /^[/.:",&]/

export const lettersOf = (text: string): string => text.replace(/\\[nrt]|[^A-Za-z0-9]/g, "")

/**
 * Long keys are broken into lines, lose signs that are taken for markup, and are cut off where an excerpt ends. Only a
 * whole key and the beginning of a cut one are hidden: names of hosts and projects, and what a certificate has in common
 * with its private key, stand inside saved values as well.
 */
export function partsOfKeys(text: string, secrets: readonly Secret[]): Place[] {
  const keys = secrets.filter((key) => key.letters.length >= MIN_LENGTH)
  if (keys.length === 0) return []
  let letters = " "
  const starts = keys.map((key) => {
    const start = letters.length
    letters += `${key.letters} `
    return start
  })
  const found: Place[] = []
  for (const { 0: word, index } of text.matchAll(LONG_WORDS)) {
    if (index < (found.at(-1)?.end ?? 0)) continue
    const known = lettersOf(word).slice(-MIN_LENGTH)
    if (known.length < MIN_LENGTH) continue
    let last = index + word.length - 1
    while (!isLetter(text, last)) last--
    for (let at = letters.indexOf(known), tries = 0; at >= 0 && tries < MAX_ALIKE; tries++) {
      const first = follow(text, last, letters, at + MIN_LENGTH - 1, -1)
      const end = first.isWhole && follow(text, last, letters, at + MIN_LENGTH - 1, 1)
      const key = keys[starts.findLastIndex((start) => start <= at)]!
      if (end && (end.isWhole || isCut(text, first.place, end.place + 1, key))) {
        found.push({ ...key, start: first.place, end: end.place + 1, isCut: true })
        break
      }
      at = letters.indexOf(known, at + 1)
    }
  }
  return found
}

const PRIVATE_KEY = /-----BEGIN [A-Z ]*KEY(?: BLOCK)?-----(.+?)(?:-----END|$)/s

/**
 * The lines of a private key, each wherever it stands: programs sort them, or put a number or a name before each. A few
 * alone are none of it, since a public key has these as well.
 */
export function linesOfPrivateKeys(
  text: string,
  secrets: readonly Secret[],
  mayHold: (line: string) => boolean,
): Place[] {
  return secrets.flatMap((key) => {
    const [, inner = ""] = PRIVATE_KEY.exec(key.value) ?? []
    const lines = inner.split(/\s+|\\+n/).filter((line) => line.length >= MIN_LENGTH)
    const shown = lines.filter((line) => mayHold(line) && text.includes(line))
    if (shown.length * 2 <= lines.length) return []
    const placeAt = (start: number, { length }: string) => ({ ...key, start, end: start + length, isCut: true })
    return shown.flatMap((line) => Array.from(placesOf(line, text), (start) => placeAt(start, line)))
  })
}

export function* placesOf(part: string, text: string): Generator<number> {
  for (let at = text.indexOf(part); at >= 0; at = text.indexOf(part, at + part.length)) yield at
}

/** How far the text has the letters of the key, from one that both have. A blank stands before and behind each key. */
function follow(text: string, from: number, letters: string, at: number, step: 1 | -1) {
  let place = from
  let next = from
  let signs = 0
  while (letters[at] !== " " && signs <= MAX_BREAK && next >= 0 && next < text.length) {
    // In JSON, a letter stands for the end of a line.
    const sign = step > 0 ? next : next - 1
    const isLineEnd = text[sign] === "\\" && /[nrt]/.test(text[sign + 1] ?? "")
    if (isLineEnd || !isLetter(text, next)) {
      next += isLineEnd ? 2 * step : step
      signs++
    } else if (text[next] === letters[at]) {
      place = next
      next += step
      at += step
      signs = 0
    } else break
  }
  return { place, isWhole: letters[at] === " " }
}

function isCut(text: string, start: number, end: number, { value }: Secret): boolean {
  CUT.lastIndex = end
  if (!CUT.test(text)) return false
  const part = text.slice(start, end)
  const at = value.indexOf(part)
  return isRandom(lettersOf(part).slice(-MIN_LENGTH)) && !(at >= 0 && END_OF_PART.test(value.slice(at + part.length)))
}

const isLetter = (text: string, at: number): boolean => /[A-Za-z0-9]/.test(text[at] ?? "")

/** Small letters, capitals and digits take turns in it more often than in names. */
const isRandom = (text: string): boolean =>
  (text.match(/[a-z](?=[A-Z\d])|[A-Z](?=\d|[A-Z][a-z])|\d(?=[A-Za-z])/g)?.length ?? 0) * 4 >= text.length
