import { UNSPACED } from "../markdown/unspaced.ts"
import { wholeLetters } from "../wholeLetters.ts"
import { WIKILINK_RE } from "./wikilinks.ts"

/** The first line of a note that is neither a heading nor a rule, without its markup. */
export function noteExcerpt(text: string, maxLen = 160): string {
  for (const rawLine of text.split("\n")) {
    const line = rawLine.trim()
    if (!line || line.startsWith("#") || line.startsWith("---")) continue
    const plain = withoutMarkup(line.replace(WIKILINK_RE, "$1").replace(/^(?:[>*]\s+|>)+/, ""))
    return plain.length > maxLen ? `${wholeLetters(plain, maxLen - 1)}…` : plain
  }
  return ""
}

const SPACED_LETTER = `(?![${UNSPACED}])[\\p{L}\\p{N}]`
const MARKED = new RegExp(
  `(?<!${SPACED_LETTER}|[${UNSPACED}](?=_))([*_]{1,3}|\`+)(?=\\S)(.+?)(?<=\\S)\\1(?!${SPACED_LETTER}|(?<=_)[${UNSPACED}])`,
  "gu",
)

/** Signs within words stay: they belong to names and keys, which have to be known by them. */
const withoutMarkup = (text: string): string =>
  text.replace(MARKED, (_marked, mark: string, inner: string) => (mark.startsWith("`") ? inner : withoutMarkup(inner)))
