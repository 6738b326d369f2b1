/** Made with the first long text. It takes a while, for which the first picture would have to wait. */
let letters: Intl.Segmenter | undefined

/** The longest letter that anybody writes, an emoji of a family. */
const LONGEST = 40

/** The beginning of a text, at most so long. Many scripts put several signs into one letter, which is never cut. */
export function wholeLetters(text: string, length: number): string {
  if (text.length <= length) return text
  letters ??= new Intl.Segmenter(undefined, { granularity: "grapheme" })
  return text.slice(0, letters.segment(text.slice(0, length + LONGEST)).containing(length)?.index ?? length)
}
