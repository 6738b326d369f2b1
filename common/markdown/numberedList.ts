import { Tokenizer, type Tokens } from "marked"

/** "12. Mai 2026" alone, as in a letter, is a date and no point; "1. Budget 2026" is one. */
const MONTH =
  "j[aä]n(?:uar|ner)|februar|märz|mart?s|april|ma[ij]|juni|juli|august|september|oktober|november|de[zcs]ember"
const DATE = new RegExp(String.raw`^ {0,3}\d{1,2}\. (?:${MONTH}) \d{4}[ \t]*(?:\n(?!\s*\d+\. )|$)`, "i")

/**
 * Reads a list as far as its numbers count on, so that each stays as it was written: the standard would make questions 3 and
 * 7, or the dates "3. Mai" and "7. Juni", 3 and 4. Where all have the same number, they are counted.
 */
export function readList(tokenizer: Tokenizer, source: string): Tokens.List | undefined {
  if (DATE.test(source)) return undefined
  return Tokenizer.prototype.list.call(tokenizer, source.slice(0, endOfCount(source)))
}

function endOfCount(source: string): number | undefined {
  const [, indent, first, sign] = /^( {0,3})(\d{1,9})([.)])\s/.exec(source) ?? []
  if (!first) return undefined
  let last = Number(first)
  for (const { 1: written, index } of source.matchAll(new RegExp(`\\n${indent}(\\d{1,9})\\${sign}\\s`, "g"))) {
    const number = Number(written)
    if (number !== last + 1 && !(number === last && number === Number(first))) return index + 1
    last = number
  }
  return undefined
}
