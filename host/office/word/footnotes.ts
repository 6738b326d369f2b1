import type { MarkedExtension, Token, Tokens } from "marked"

/** "[^1]" in a text, and "[^1]: See …" for what stands at the foot of its page. */
export const footnoteSyntax: MarkedExtension = {
  extensions: [
    {
      name: "footnote",
      level: "block",
      start: (source) => source.match(/^\[\^/m)?.index,
      tokenizer(source) {
        const [raw, id, text = ""] = /^\[\^([^\]\s]+)\]:[ \t]*(.*(?:\n(?!\s*\n|\[\^).+)*)\n*/.exec(source) ?? []
        return raw ? { type: "footnote", raw, id, text, tokens: this.lexer.inline(text) } : undefined
      },
    },
    {
      name: "footnoteMark",
      level: "inline",
      start: (source) => source.indexOf("[^"),
      tokenizer(source) {
        const [raw, id] = /^\[\^([^\]\s]+)\]/.exec(source) ?? []
        return raw ? { type: "footnoteMark", raw, id, text: raw } : undefined
      },
    },
  ],
}

/** Those of a text, numbered in the order in which it refers to them. One that it refers to twice has two numbers. */
export class Footnotes {
  readonly #texts: ReadonlyMap<string, readonly Token[]>
  readonly #used: string[] = []

  constructor(blocks: readonly Token[]) {
    const notes = blocks.filter((block): block is Tokens.Generic => block.type === "footnote")
    this.#texts = new Map(notes.map(({ id, tokens }) => [id, tokens ?? []]))
  }

  /** Nothing when there is no such note. */
  refer(id: string): number | undefined {
    return this.#texts.has(id) ? this.#used.push(id) : undefined
  }

  /** In the order of their numbers. */
  get used(): readonly (readonly Token[])[] {
    return this.#used.map((id) => this.#texts.get(id)!)
  }

  get unused(): readonly string[] {
    return [...this.#texts.keys()].filter((id) => !this.#used.includes(id))
  }
}
