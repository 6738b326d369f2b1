import type { TokenizerAndRendererExtension, Tokens } from "marked"

/** A formula: `text` is its TeX. */
export interface MathToken extends Tokens.Generic {
  readonly type: "math"
  readonly text: string
  /** On lines of its own. */
  readonly block: boolean
}

const BLOCK = /^ {0,3}(?:\$\$([\s\S]+?)\$\$|\\\[([\s\S]+?)\\\])[ \t]*(?:\n+|$)/
const DISPLAYED = /^(?:\$\$([^$]+?)\$\$|\\\[([\s\S]+?)\\\])/
// No blank inside the dollars and no digit after them: "$5 and $6" is no formula.
const INLINE = /^(?:\$(?![\s$])((?:\\.|[^\\$\n])+?)(?<!\s)\$(?!\d)|\\\(([\s\S]+?)\\\))/

/** What chat texts and notes know beyond GitHub's Markdown: formulas between dollars, `\(…\)` and `\[…\]`. */
export const markdownExtensions: TokenizerAndRendererExtension[] = [
  {
    name: "mathBlock",
    level: "block",
    start: (text) => placeOf(/\n {0,3}(?:\$\$|\\\[)/, text),
    tokenizer: (text) => mathToken(BLOCK.exec(text), true),
  },
  {
    name: "mathInline",
    level: "inline",
    start: (text) => placeOf(/\$|\\[([]/, text),
    tokenizer: (text) => mathToken(DISPLAYED.exec(text), true) ?? mathToken(INLINE.exec(text), false),
  },
]

function mathToken(match: RegExpExecArray | null, block: boolean): MathToken | undefined {
  const text = (match?.[1] ?? match?.[2])?.trim()
  return match && text ? { type: "math", raw: match[0], text, block } : undefined
}

function placeOf(pattern: RegExp, text: string): number | undefined {
  const place = text.search(pattern)
  return place < 0 ? undefined : place
}
