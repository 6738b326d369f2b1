import { lettersOf, linesOfPrivateKeys, partsOfKeys, placesOf } from "./keyParts.ts"
import { beginningsOf, spelledPlace } from "./spellings.ts"
import { credentialsIn } from "./worthRedacting.ts"

/** A secret that may come back in a text. It can be sent to another thread. */
export interface Secret {
  /** What is shown in its place. */
  readonly reference: string
  /** What was shown for the same value before, or may be shown next. */
  readonly otherReferences: readonly string[]
  readonly value: string
  /** Stands in every spelling of it, and is quickly looked for. */
  readonly clue: string
  /** Without its signs, and without the lines that only say what kind of key begins and ends there. */
  readonly letters: string
  /** How much of a text it may take up. */
  readonly length: number
  readonly lines: number
  /** Of its references, those that mean another saved value, in which it stands. */
  readonly partOf?: readonly string[] | undefined
}

const MIN_SPELLED_LENGTH = 8

export function secretOf(value: string, reference: string, otherReferences: readonly string[] = []): Secret {
  const text = value.trim() || value
  const runs = text.split(/[^A-Za-z0-9]+/)
  return {
    reference,
    otherReferences,
    value: text,
    clue: runs.reduce((longest, run) => (run.length > longest.length ? run : longest), ""),
    letters: lettersOf(text.replace(/^-----BEGIN [A-Z ]+-----|-----END [A-Z ]+-----$/g, "")),
    // Each character but letters and digits may stand there as the six of "\u0022".
    length: text.length + 5 * text.replace(/[A-Za-z0-9]+/g, "").length,
    lines: text.split(/\n|\\+n/).length,
  }
}

/** A saved value, and what is secret in it by itself. */
export const secretsOf = (value: string, reference: string, otherReferences?: readonly string[]): readonly Secret[] => [
  secretOf(value, reference, otherReferences),
  ...credentialsIn(value.trim(), reference).map((part) => ({ ...secretOf(part, reference), partOf: [reference] })),
]

/** How far around a piece of a text one has to look to find every secret that reaches into it. */
export const reachOf = (secrets: readonly Secret[]) => ({
  length: Math.max(0, ...secrets.map(({ length }) => length)),
  lines: Math.max(0, ...secrets.map(({ lines }) => lines - 1)),
})

export interface Place {
  readonly start: number
  readonly end: number
  readonly reference: string
  readonly otherReferences: readonly string[]
  readonly partOf?: readonly string[] | undefined
  /** It is cut off, or written as no program would read it: it can stand for the secret nowhere. */
  readonly isCut?: boolean
}

/** A text of which pieces can be shown. A piece that holds any part of a secret shows the reference there. */
export class HiddenText {
  readonly #text: string
  /** Where secrets stand, in order and apart. */
  readonly places: readonly Place[]

  constructor(text: string, secrets: readonly Secret[]) {
    this.#text = text
    this.places = placesIn(text, secrets)
  }

  /** Places count in the text as it came. */
  slice(start = 0, end = this.#text.length): string {
    let shown = ""
    let at = start
    for (let next = firstIndex(this.places.length, (one) => this.places[one]!.end > start); ; next++) {
      const place = this.places[next]
      if (!place || place.start >= end) return at < end ? shown + this.#text.slice(at, end) : shown
      shown += this.#text.slice(at, Math.max(at, place.start)) + place.reference
      at = place.end
    }
  }
}

/** Of secrets that overlap, as when one holds another, the longer one is named. */
function placesIn(text: string, secrets: readonly Secret[]): Place[] {
  const found: Place[] = []
  const mayHold = cluesIn(text)
  for (const { value, clue, reference, otherReferences, partOf } of secrets) {
    if (value.length < MIN_SPELLED_LENGTH) {
      for (const start of placesOf(value, text))
        found.push({ start, end: start + value.length, reference, otherReferences, partOf })
      continue
    }
    if (!mayHold(clue)) continue
    const offset = value.indexOf(clue)
    let last = 0
    for (const at of clue ? placesOf(clue, text) : beginningsOf(value, text)) {
      const place = at < last ? null : spelledPlace(text, at, value, offset, clue.length)
      if (!place) continue
      const [start, end] = place
      found.push({ start, end, reference, otherReferences, partOf })
      last = end
    }
  }
  found.push(...partsOfKeys(text, secrets), ...linesOfPrivateKeys(text, secrets, mayHold), ...loginsIn(text, secrets))
  const places: Place[] = []
  for (const place of found.sort((a, b) => a.start - b.start || b.end - a.end)) {
    const last = places.at(-1)
    if (!last || last.end <= place.start) places.push(place)
    else if (last.end < place.end) {
      const isLonger = place.end - place.start > last.end - last.start
      places[places.length - 1] = { ...(isLonger ? place : last), start: last.start, end: place.end }
    }
  }
  return places
}

/** Clients print the header that they send, in which a name and a password are packed into one word. */
const loginsIn = (text: string, secrets: readonly Secret[]): Place[] =>
  Array.from(text.matchAll(/(?<=\bBasic )[A-Za-z0-9+/]{8,}=*/gi)).flatMap(({ 0: packed, index }) => {
    const login = Buffer.from(packed, "base64").toString()
    const secret = secrets.find(({ value }) => login.includes(value))
    const partOf = secret && [secret.reference, ...secret.otherReferences]
    return secret ? { ...secret, start: index, end: index + packed.length, partOf } : []
  })

const SHORT_TEXT = 10_000
const HASHES = 1 << 20

/**
 * Hundreds of clues are looked for, and a long text holds few of them. One pass over it notes which four characters
 * follow each other anywhere; a clue with other ones is not there.
 */
function cluesIn(text: string): (clue: string) => boolean {
  if (text.length < SHORT_TEXT) return () => true
  const noted = new Uint8Array(HASHES)
  // Each further character moves the earlier ones by five of twenty bits, so that only the last four count.
  const next = (hash: number, from: string, at: number) => ((hash << 5) ^ from.charCodeAt(at)) & (HASHES - 1)
  for (let at = 0, hash = 0; at < text.length; at++) {
    hash = next(hash, text, at)
    noted[hash] = 1
  }
  return (clue) => {
    for (let at = 0, hash = 0; at < clue.length; at++) {
      hash = next(hash, clue, at)
      if (at >= 3 && noted[hash] === 0) return false
    }
    return true
  }
}

/** The first for which it is true, as it then is for all after it; `length` when there is none. */
function firstIndex(length: number, isReached: (index: number) => boolean): number {
  let [low, high] = [0, length]
  while (low < high) {
    const middle = (low + high) >> 1
    if (isReached(middle)) high = middle
    else low = middle + 1
  }
  return low
}

const BASE64_ADDRESS = /^data:[\w.+-]+\/[\w.+-]+;base64,[A-Za-z0-9+/]*={0,2}$/

/** The whole text. A picture cannot hold a secret as text, and searching megabytes of it takes long. */
export const withoutSecrets = (text: string, secrets: readonly Secret[]): string =>
  secrets.length === 0 || BASE64_ADDRESS.test(text) ? text : new HiddenText(text, secrets).slice()
