/** Stand in nearly every English question and say nothing about its subject. */
const COMMON = new Set(
  `a about after all also am an and any are as at be because been before being but by can could did do does doing don't
  each few for from get got had has have having he her here him his how i i'd i'll i'm i've if in into is it it's its just
  like me more most my need no nor not now of off on once one only or other our out over own please she should so some
  such than that the their them then there these they this those through to too under until up us use very want was we
  were what what's when where which while who why will with would you your`.split(/\s+/),
)

/** Languages that put no blanks between words. */
const UNSPACED = /[\p{Script=Han}\p{Script=Hiragana}\p{Script=Katakana}\p{Script=Thai}\p{Script=Khmer}\p{Script=Lao}]/u
const EDGE_SIGNS = /^[^\p{L}\p{N}]+|[^\p{L}\p{N}]+$/gu

/** The words of a question that tell what it is about, each once, in lower case. */
export function queryWords(query: string): readonly string[] {
  const words = query
    .toLowerCase()
    .split(/\s+/)
    .flatMap((word) => (UNSPACED.test(word) ? segments(word) : [word]))
    .map((word) => word.replace(EDGE_SIGNS, "") || word)
    .filter(Boolean)
  const telling = words.filter((word) => !COMMON.has(word))
  return [...new Set(telling.length > 0 ? telling : words)]
}

const segments = (text: string): readonly string[] =>
  Array.from(new Intl.Segmenter(undefined, { granularity: "word" }).segment(text), ({ segment }) => segment)

/** "Invoices" also finds "invoice". */
export const wordStem = (word: string): string => (/^\p{L}{3,}[^s]s$/u.test(word) ? word.slice(0, -1) : word)
