/** The words of a text, each once, with how often it occurs. */
export interface WordCounts {
  readonly ids: Uint32Array
  readonly counts: Uint32Array
}

/**
 * Every distinct word of all notes once. A search compares its words with these, which are a small part of the texts,
 * and so finds parts of words in thousands of notes at once.
 */
export class WordIndex {
  readonly #idByWord = new Map<string, number>()
  readonly #words: string[] = []
  readonly #uses: number[] = []
  /** Which pairs of letters each word has, in 64 bits, so that most words need no comparison. */
  #letterPairs = new Int32Array(1024)

  /** `text` is in lower case. */
  count(text: string): WordCounts {
    const counts = new Map<number, number>()
    for (const word of text.split(/\s+/)) {
      if (word === "") continue
      const id = this.add(word)
      const before = counts.get(id) ?? 0
      if (before === 0) this.#uses[id]! += 1
      counts.set(id, before + 1)
    }
    return { ids: Uint32Array.from(counts.keys()), counts: Uint32Array.from(counts.values()) }
  }

  idOf(word: string): number | undefined {
    return this.#idByWord.get(word)
  }

  add(word: string): number {
    const known = this.#idByWord.get(word)
    if (known !== undefined) return known
    const id = this.#words.push(word) - 1
    this.#uses.push(0)
    this.#idByWord.set(word, id)
    if (id * 2 === this.#letterPairs.length) {
      const longer = new Int32Array(id * 4)
      longer.set(this.#letterPairs)
      this.#letterPairs = longer
    }
    markLetterPairs(word, this.#letterPairs, id * 2)
    return id
  }

  /** In about how many texts the word stands; 0 also when it only stands there as a part of others. */
  usesOf(word: string): number {
    return this.#uses[this.idOf(word) ?? -1] ?? 0
  }

  wordsWith(part: string): readonly number[] {
    const words = this.#words
    const pairs = this.#letterPairs
    const wanted = new Int32Array(2)
    markLetterPairs(part, wanted, 0)
    const low = wanted[0]!
    const high = wanted[1]!
    const ids: number[] = []
    for (let id = 0; id < words.length; id++) {
      const mayHaveIt = (pairs[id * 2]! & low) === low && (pairs[id * 2 + 1]! & high) === high
      if (mayHaveIt && words[id]!.includes(part)) ids.push(id)
    }
    return ids
  }

  get size(): number {
    return this.#words.length
  }
}

function markLetterPairs(text: string, bits: Int32Array, start: number): void {
  for (let index = 1; index < text.length; index++) {
    const pair = text.charCodeAt(index - 1) * 37 + text.charCodeAt(index)
    bits[start + ((pair >> 5) & 1)]! |= 1 << (pair & 31)
  }
}
