import { assert, test } from "vitest"
import { spliceBetween } from "./sharedText.ts"

const cases = [
  ["nothing changed", "same", "same", { at: 4, remove: 0, insert: "" }],
  ["a word in the middle", "one two three", "one 2 three", { at: 4, remove: 3, insert: "2" }],
  ["a repeated letter", "aa", "aaa", { at: 2, remove: 0, insert: "a" }],
  ["everything", "", "new", { at: 0, remove: 0, insert: "new" }],
  ["characters that begin alike stay whole", "a😀b", "a😁b", { at: 1, remove: 2, insert: "😁" }],
  ["characters that end alike stay whole", "a\u{1F600}b", "a\u{1FA00}b", { at: 1, remove: 2, insert: "\u{1FA00}" }],
] as const

for (const [name, before, after, expected] of cases) {
  test(name, () => assert.deepEqual(spliceBetween(before, after), expected))
}
