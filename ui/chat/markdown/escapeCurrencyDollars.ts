// A block that is not closed runs to the end. Inline code ends with its paragraph at the latest.
const FENCED =
  /^[ \t]*(?:(?:[-+*]|\d+[.)]) +)?(?<fence>`{3,}(?!`|.*`)|~{3,})[\s\S]*?(?:^[ \t]*\k<fence>[`~]*[ \t]*$|$(?![\s\S]))/
const INLINE = /(?<!`)(?<ticks>`+)(?!`)(?:.|\n(?![ \t]*(?:\n|```|~~~)))*?(?<!`)\k<ticks>(?!`)/
const AMOUNT = /(?<![\\$])\$(?=\d)/
// Fenced blocks come first, because they may hold lone backticks.
const CODE_OR_AMOUNT = new RegExp(`(${FENCED.source}|${INLINE.source})|${AMOUNT.source}`, "gm")

/** Keeps amounts of money from being read as formulas: "$5 and $6". Code stays as it is. */
export function escapeCurrencyDollars(text: string): string {
  return /\$\d/.test(text) ? text.replace(CODE_OR_AMOUNT, (match, code) => (code ? match : "\\$")) : text
}
