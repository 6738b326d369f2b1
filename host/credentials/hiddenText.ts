/** A secret that may come back in a text. It can be sent to another thread. */
export interface Secret {
  /** What is shown in its place. */
  readonly reference: string
  readonly value: string
  /** The same with nothing packed; "" when it is so short that it is only looked for as it is. */
  readonly plain: string
  /** Stands in every form of it, and is quickly looked for. */
  readonly clue: string
  /** How much of a text it may take up. */
  readonly length: number
  readonly lines: number
}

const MIN_PLAIN_LENGTH = 8

export function secretOf(value: string, reference: string): Secret {
  const text = value.trim() || value
  const plain = unpack(text).text
  // What stands behind a backslash or a "%" may be written otherwise.
  const runs = text.replace(PACKED, " ").split(/[^A-Za-z0-9]+/)
  return {
    reference,
    value: text,
    plain: plain.length < MIN_PLAIN_LENGTH ? "" : plain,
    clue: runs.reduce((longest, run) => (run.length > longest.length ? run : longest), ""),
    // Each character but letters and digits may stand there as the six of "\u0022".
    length: text.length + 5 * text.replace(/[A-Za-z0-9]+/g, "").length,
    lines: text.split(/\n|\\+n/).length,
  }
}

/** How far around a piece of a text one has to look to find every secret that reaches into it. */
export const reachOf = (secrets: readonly Secret[]) => ({
  length: Math.max(0, ...secrets.map(({ length }) => length)),
  lines: Math.max(0, ...secrets.map(({ lines }) => lines - 1)),
})

interface Place {
  readonly start: number
  readonly end: number
  readonly reference: string
}

/** A text of which pieces can be shown. A piece that holds any part of a secret shows the reference there. */
export class HiddenText {
  readonly #text: string
  readonly #places: readonly Place[]

  constructor(text: string, secrets: readonly Secret[]) {
    this.#text = text
    this.#places = placesIn(text, secrets)
  }

  /** Places count in the text as it came. */
  slice(start = 0, end = this.#text.length): string {
    let shown = ""
    let at = start
    for (let next = firstIndex(this.#places.length, (one) => this.#places[one]!.end > start); ; next++) {
      const place = this.#places[next]
      if (!place || place.start >= end) return at < end ? shown + this.#text.slice(at, end) : shown
      shown += this.#text.slice(at, Math.max(at, place.start)) + place.reference
      at = place.end
    }
  }
}

/** In order and apart: of secrets that overlap, as when one holds another, the longer one is named. */
function placesIn(text: string, secrets: readonly Secret[]): Place[] {
  const found: Place[] = []
  for (const { value, plain, clue, reference, length } of secrets) {
    if (!text.includes(clue)) continue
    for (const start of placesOf(value, text)) found.push({ start, end: start + value.length, reference })
    if (!plain) continue
    let last = 0
    for (const hint of clue ? placesOf(clue, text) : [0]) {
      if (hint < last) continue
      const from = clue ? Math.max(0, hint - length) : 0
      const near = unpack(clue ? text.slice(from, hint + length) : text)
      for (const at of placesOf(plain, near.text)) {
        const [start, end] = [from + near.origin(at)[0], from + near.origin(at + plain.length - 1)[1]]
        found.push({ start, end, reference })
        last = end
      }
    }
  }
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

function* placesOf(part: string, text: string): Generator<number> {
  for (let at = text.indexOf(part); at >= 0; at = text.indexOf(part, at + part.length)) yield at
}

interface Unpacked {
  readonly text: string
  /** Where a character has come from. */
  origin(index: number): readonly [start: number, end: number]
}

/** White space, also as letters; characters behind backslashes; those of an address. */
const PACKED =
  /(?! [^\s\\])(?:\s|\\+[nrt])+|\\+(?:u([\da-fA-F]{4})|([\s\S]))?|%[0-7][\da-fA-F]|%[c-fC-F][\da-fA-F](?:%[89abAB][\da-fA-F])+/g

/**
 * Between quotation marks, in JSON, in an address or in Markdown a program writes other characters than the secret has,
 * and a shell puts its lines into one. Here they are all written alike.
 */
function unpack(text: string): Unpacked {
  const pieces: string[] = []
  /** Of each change: where it begins in the new text, and from where to where it stood in the old one. */
  const changes: { readonly at: number; readonly next: number; readonly start: number; readonly end: number }[] = []
  let length = 0
  let last = 0
  for (const match of text.matchAll(PACKED)) {
    const [packed, code, escaped] = match
    if (packed === " ") continue
    const character = code ? String.fromCharCode(Number.parseInt(code, 16)) : (escaped ?? plainForm(packed))
    length += match.index - last
    pieces.push(text.slice(last, match.index), character)
    last = match.index + packed.length
    changes.push({ at: length, next: length + character.length, start: match.index, end: last })
    length += character.length
  }
  return {
    text: pieces.join("") + text.slice(last),
    origin(index) {
      const change = changes[firstIndex(changes.length, (one) => changes[one]!.at > index) - 1]
      if (change && index < change.next) return [change.start, change.end]
      const place = change ? change.end + index - change.next : index
      return [place, place + 1]
    },
  }
}

function plainForm(packed: string): string {
  if (!packed.startsWith("%")) return /[\snrt]$/.test(packed) ? " " : ""
  try {
    return decodeURIComponent(packed)
  } catch {
    return packed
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
