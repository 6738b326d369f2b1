// Fenced blocks come first, because they may hold lone backticks. One that is not closed runs to the end.
const CODE_OR_AMOUNT =
  /(^ {0,3}(`{3,}|~{3,})[\s\S]*?(?:^ {0,3}\2|$(?![\s\S]))|(?<!`)(`+)(?!`)[\s\S]*?[^`]\3(?!`))|(?<![\\$])\$(?=\d)/gm

/** Keeps amounts of money from being read as formulas: "$5 and $6". Code stays as it is. */
export function escapeCurrencyDollars(text: string): string {
  return /\$\d/.test(text) ? text.replace(CODE_OR_AMOUNT, (match, code) => (code ? match : "\\$")) : text
}
