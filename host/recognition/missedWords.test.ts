import type { Word } from "tesseract.js"
import { assert, test } from "vitest"
import { textOf, withMissedWords } from "./missedWords.ts"

/** A line of words as high as capitals, but for its dashes, with as much room between them as they say. */
function lineOf(text: string) {
  let x0 = 0
  const words = text.split(/(?<= )(?=\S)/).map((part) => {
    const word = part.trim()
    const [y0, y1] = word === "–" ? [22, 25] : [0, 40]
    const bbox = { x0, x1: x0 + 25 * word.length, y0, y1 }
    x0 += 25 * word.length + 12 * (part.length - word.length)
    return { text: word, bbox, confidence: 90 } as Word
  })
  return { words, text, bbox: { x0: 0, x1: x0, y0: 0, y1: 40 } }
}

test.each([
  ["Price & Co – Solicitors", "Price & Co – Solicitors"],
  ["–        Total        |        450 €", "Total 450 €"],
])("of missed words, the signs beside them stay, and marks alone are none: %s", (missed, expected) => {
  assert.equal(textOf(withMissedWords([], [lineOf(missed)], () => true)), expected)
})
