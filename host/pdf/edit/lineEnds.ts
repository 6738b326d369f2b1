import { breakTextIntoLines } from "@cantoo/pdf-lib"
import { UNSPACED } from "../text/foldText.ts"

const END = "\u200b"
const words = new Intl.Segmenter(undefined, { granularity: "word" })

/** The lines of a text within a width. They end at blanks, and also between words that have none. */
export function inLines(text: string, maxWidth: number, widthOf: (part: string) => number): string[] {
  const seen = (part: string) => part.replaceAll(END, "")
  return breakTextIntoLines(withEnds(text), [" ", END], maxWidth, (part) => widthOf(seen(part))).map(seen)
}

function withEnds(text: string): string {
  if (!UNSPACED.test(text)) return text
  const parts = Array.from(words.segment(text), ({ segment, isWordLike }) => {
    return isWordLike && UNSPACED.test(segment) ? END + segment : segment
  })
  return parts.join("")
}
