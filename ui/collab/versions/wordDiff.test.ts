import { assert, test } from "vitest"
import { diffWords, wordDiffCounts } from "./wordDiff.ts"

const marks = { same: "", added: "+", removed: "-" }
const words = (count: number, word: string) => Array.from({ length: count }, (_, at) => `${word}${at}`).join(" ")

const cases = [
  ["equal texts", "one two", "one two", ["one two"], 0, 0],
  ["nothing at all", "", "", [], 0, 0],
  ["the last word", "one two", "one three", ["one ", "-two", "+three"], 1, 1],
  ["a word put in", "one three", "one two three", ["one ", "+two ", "three"], 1, 0],
  ["what stays between two changes", "a b c d", "x b c y", ["-a", "+x", " b c ", "-d", "+y"], 2, 2],
  ["white space is no word", "a b", "a  b", ["a", "- ", "+  ", "b"], 0, 0],
  ["a new text", "", "one two", ["+one two"], 2, 0],
] as const

for (const [name, before, after, expected, added, removed] of cases) {
  test(name, () => {
    const parts = diffWords(before, after)
    assert.deepEqual(
      parts.map(({ kind, text }) => marks[kind] + text),
      [...expected],
    )
    assert.deepEqual(wordDiffCounts(parts), { added, removed })
  })
}

test("long changes are shown as a whole, and every diff holds both texts", () => {
  const [before, after] = [`start ${words(500, "a")} end`, `start ${words(500, "b")} end`]
  const parts = diffWords(before, after)
  assert.lengthOf(parts, 4)
  const side = (other: string) =>
    parts
      .filter(({ kind }) => kind !== other)
      .map(({ text }) => text)
      .join("")
  assert.equal(side("added"), before)
  assert.equal(side("removed"), after)
})
