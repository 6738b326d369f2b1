// Texts that others wrote, as the user sees them where they decide by them: nothing in them hides, turns round what
// stands beside it, or looks like a line of the question itself.

const LINE_BREAK = /\r\n|[\v\f\r\u0085\u2028\u2029]/g
// Blanks and empty lines would push what follows out of sight.
const GAP = /[^\S\n]{40,}/g
const EMPTY_LINES = /\n(?:[^\S\n]*\n){3,}/g
// Some languages and composed emoji need the joiners, which change no Latin letter's neighbour.
const UNSEEN =
  /(?<![^\0-\x7f](?=[\p{Join_Control}\p{Variation_Selector}]))(?![\t\n])[\p{Cc}\p{Cf}\p{Default_Ignorable_Code_Point}\u2800]/gu

/** A name, an address or a label: its line breaks are signs. */
export const inOneLine = (text: string): string => visible(text).replaceAll("\n", "⏎")

/** A command or a longer text keeps its lines, and none of them begins at the edge, where the question's own do. */
export const inItsLines = (text: string): string => visible(text.trimEnd()).replaceAll("\n", "⏎\n  ")

function visible(text: string): string {
  return text
    .replace(LINE_BREAK, "\n")
    .replace(EMPTY_LINES, (lines) => `\n[${lines.split("\n").length - 2} empty lines]\n`)
    .replace(GAP, ({ length }) => ` [${length} blanks] `)
    .replace(UNSEEN, (sign) => `[U+${sign.codePointAt(0)!.toString(16).toUpperCase().padStart(4, "0")}]`)
}
