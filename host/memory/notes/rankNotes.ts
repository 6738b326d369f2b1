import type { NoteRecord } from "./noteRecord.ts"
import { queryWords, wordStem } from "./queryWords.ts"
import { type WordCounts, WordIndex } from "./wordIndex.ts"

const POINTS = { wholeName: 100, nameStart: 50, inName: 30, isTag: 14, inTag: 8, inText: 4, pinned: 2, recent: 3 }
const FADE_MS = 10 * 86_400_000

/** The notes that answer a query with their scores, best first. Parts of words count as found. */
export function rankNotes(
  notes: readonly NoteRecord[],
  query: string,
  limit: number,
  now: number = Date.now(),
): readonly { readonly note: NoteRecord; readonly score: number }[] {
  const wholeQuery = query.trim().toLowerCase()
  const noteWords = notes.map(wordsOf)
  const words = tellingWords(query)
  if (words.length === 0) return []
  const finds = findWords(noteWords, words)
  const fits = fitOfNotes(finds, words.length)
  const scores = finds.points.map((points, position) => {
    if (points === 0) return 0
    const note = notes[position]!
    return (points + wholeNamePoints(note.name, wholeQuery)) * fits[position]! + boost(note, now)
  })
  return highest(scores, limit)
    .filter((position) => finds.points[position]! > 0)
    .map((position) => ({ note: notes[position]!, score: scores[position]! }))
    .sort((a, b) => b.score - a.score || b.note.updated - a.note.updated)
    .slice(0, limit)
}

/** The positions of the highest scores and of those that equal the last of them, so that only these need an order. */
function highest(scores: Float64Array, count: number): readonly number[] {
  const least = scores.slice().sort().at(-count) ?? Number.NEGATIVE_INFINITY
  const positions: number[] = []
  for (let position = 0; position < scores.length; position++) {
    if (scores[position]! >= least) positions.push(position)
  }
  return positions
}

/** It fades within a month, and never makes a note a match. */
const boost = ({ pinned, updated }: NoteRecord, now: number): number =>
  (pinned ? POINTS.pinned : 0) + Math.max(0, POINTS.recent - (now - updated) / FADE_MS)

// ---- where the words stand ----

interface Finds {
  /** For each note what its finds are worth. */
  readonly points: Float64Array
  /** For each note and each word how often the text has it; `IN_HEAD` where the name or a tag does. */
  readonly occurrences: Uint16Array
  /** For each note how many different words its text has. */
  readonly lengths: Uint32Array
}

const IN_HEAD = 0xffff

interface NoteWords {
  readonly name: Uint32Array
  readonly tags: Uint32Array
  readonly text: WordCounts
}

const index = new WordIndex()
const wordsOfNotes = new WeakMap<NoteRecord, NoteWords>()

function wordsOf(note: NoteRecord): NoteWords {
  const known = wordsOfNotes.get(note)
  if (known) return known
  const words = {
    name: index.count(note.name.toLowerCase()).ids,
    tags: Uint32Array.from(note.tags, (tag) => index.add(tag.toLowerCase())),
    text: index.count(note.content.toLowerCase()),
  }
  wordsOfNotes.set(note, words)
  return words
}

/** Reads the words of notes ahead of the first search, for at most this long. Answers whether all are read. */
export function prepareSearch(notes: readonly NoteRecord[], forMs: number): boolean {
  const end = performance.now() + forMs
  return notes.every((note) => {
    wordsOf(note)
    return performance.now() < end
  })
}

interface SearchedWord {
  /** Its number in the index, by which a tag equals it. */
  readonly id: number | undefined
  readonly foundIn: readonly number[]
}

const MOST_WORDS = 24

/** A long message is searched by its rarest words. */
function tellingWords(query: string): readonly SearchedWord[] {
  const words = queryWords(query)
  const uses = new Map(words.map((word) => [word, index.usesOf(word) || Number.POSITIVE_INFINITY]))
  const telling = words.length > MOST_WORDS ? [...words].sort((a, b) => uses.get(a)! - uses.get(b)!) : words
  return telling
    .slice(0, MOST_WORDS)
    .map((word) => ({ id: index.idOf(word), foundIn: index.wordsWith(wordStem(word)) }))
    .filter(({ foundIn }) => foundIn.length > 0)
}

// This sees every word of every note, so the inner loops make nothing new.
function findWords(notes: readonly NoteWords[], words: readonly SearchedWord[]): Finds {
  /** For each word of the index a bit for each searched word that it contains. */
  const foundIn = new Uint32Array(index.size)
  words.forEach((word, number) => {
    for (const id of word.foundIn) foundIn[id]! |= 1 << number
  })
  const points = new Float64Array(notes.length)
  const occurrences = new Uint16Array(notes.length * words.length)
  const lengths = new Uint32Array(notes.length)
  const inTags = new Uint8Array(words.length)

  for (let position = 0; position < notes.length; position++) {
    const { name, tags, text } = notes[position]!
    const row = position * words.length
    let sum = 0
    for (let place = 0; place < text.ids.length; place++) {
      for (let bits = foundIn[text.ids[place]!]!; bits !== 0; bits &= bits - 1) {
        const cell = row + 31 - Math.clz32(bits & -bits)
        if (occurrences[cell] === 0) sum += POINTS.inText
        occurrences[cell] = Math.min(occurrences[cell]! + text.counts[place]!, IN_HEAD - 1)
      }
    }
    let inName = 0
    for (const id of name) inName |= foundIn[id]!
    inTags.fill(0)
    for (let number = 0; number < words.length; number++) {
      for (const id of tags) {
        if ((foundIn[id]! & (1 << number)) === 0) continue
        inTags[number] = Math.max(inTags[number]!, id === words[number]!.id ? POINTS.isTag : POINTS.inTag)
      }
      const isInName = (inName & (1 << number)) !== 0
      if (isInName) sum += POINTS.inName
      sum += inTags[number]!
      if (isInName || inTags[number]! > 0) occurrences[row + number] = IN_HEAD
    }
    lengths[position] = text.ids.length
    points[position] = sum
  }
  return { points, occurrences, lengths }
}

function wholeNamePoints(noteName: string, query: string): number {
  if (noteName.length < query.length) return 0
  const name = noteName.toLowerCase()
  if (name === query) return POINTS.wholeName
  return name.startsWith(query) ? POINTS.nameStart : 0
}

// ---- how much of the question a note is about ----

/** How fast more occurrences stop counting. */
const SATURATION = 1
/** How much a long text needs more of them than a short one. */
const LENGTH_SHARE = 0.75
const FIT_POWER = 3

/**
 * From 0 to 1 for the best note. A message has many words, and a note that holds the rare ones often is about it; one
 * that only shares everyday words is not, however many these are.
 */
function fitOfNotes({ points, occurrences, lengths }: Finds, wordCount: number): Float64Array {
  const noteCounts = new Uint32Array(wordCount)
  for (let cell = 0; cell < occurrences.length; ) {
    for (let word = 0; word < wordCount; word++) if (occurrences[cell++]! > 0) noteCounts[word]! += 1
  }
  const weights = Float64Array.from(noteCounts, (count) => Math.log(1 + points.length / (0.5 + count)))
  const meanLength = lengths.reduce((sum, length) => sum + length, 0) / lengths.length
  const fits = points.map((found, position) => {
    if (found === 0) return 0
    const length = lengths[position]! / meanLength
    const need = SATURATION * (1 - LENGTH_SHARE + LENGTH_SHARE * length)
    let fit = 0
    for (let word = 0; word < wordCount; word++) {
      const count = occurrences[position * wordCount + word]!
      if (count > 0) fit += weights[word]! * (count === IN_HEAD ? 1 : count / (count + need))
    }
    return fit
  })
  const best = fits.reduce((most, fit) => Math.max(most, fit), 0) || 1
  return fits.map((fit) => (fit / best) ** FIT_POWER)
}
