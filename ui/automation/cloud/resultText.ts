import { Lexer, Marked, type Token } from "marked"
import { typedMarks } from "../../../common/markdown/typedMarks.ts"

const markdown = new Marked(typedMarks)
const FENCE = /^[ \t]*(?:`{3,}|~{3,}).*(?:\n|$)/m

/** A result for the few lines that a list has: without the marks around words and the fences of code. */
export const resultText = (result: string): string =>
  result
    .split(FENCE)
    .map((part, index) => (index % 2 === 1 ? part : withoutMarks(part)))
    .join("")
    .replace(/\n\s*\n/g, "\n")
    .trim()

const withoutMarks = (text: string): string =>
  new Lexer(markdown.defaults)
    .inlineTokens(text.replace(/^ {0,3}#{1,6}[ \t]+/gm, ""))
    .map(wordsOf)
    .join("")

function wordsOf(token: Token): string {
  if (token.type === "codespan") return token.text
  const isMarked = token.type === "strong" || token.type === "em" || token.raw.startsWith("~~")
  return isMarked && "tokens" in token && token.tokens ? token.tokens.map(wordsOf).join("") : token.raw
}
