import { assert, test } from "vitest"
import { type Splice, splicesBetween } from "./sharedText.ts"

const cases: readonly [name: string, before: string, after: string, expected: readonly Splice[]][] = [
  ["nothing changed", "same", "same", []],
  ["a word in the middle", "one two three", "one 2 three", [{ at: 4, remove: 3, insert: "2" }]],
  ["a repeated letter", "aa", "aaa", [{ at: 2, remove: 0, insert: "a" }]],
  ["everything", "", "new", [{ at: 0, remove: 0, insert: "new" }]],
  ["characters that begin alike stay whole", "a😀b", "a😁b", [{ at: 1, remove: 2, insert: "😁" }]],
  ["characters that end alike stay whole", "a\u{1F600}b", "a\u{1FA00}b", [{ at: 1, remove: 2, insert: "\u{1FA00}" }]],
  [
    "what lies between two changes is left alone",
    "one\ntwo\nred green blue\n",
    "One\ntwo\nRed green blue!\n",
    [
      { at: 22, remove: 0, insert: "!" },
      { at: 8, remove: 1, insert: "R" },
      { at: 0, remove: 1, insert: "O" },
    ],
  ],
]

for (const [name, before, after, expected] of cases) {
  test(name, () => {
    assert.deepEqual(splicesBetween(before, after), expected)
    const made = expected.reduce(
      (text, { at, remove, insert }) => text.slice(0, at) + insert + text.slice(at + remove),
      before,
    )
    assert.equal(made, after)
  })
}
