import { assert, test } from "vitest"
import { mergeTexts } from "./mergeTexts.ts"

const base = "a\nb\nc\nd\ne"
const cases: readonly [name: string, theirs: string, ours: string, merged: string][] = [
  ["only they", "a\nB\nc\nd\ne", base, "a\nB\nc\nd\ne"],
  ["only we", base, "a\nb\nc\nd", "a\nb\nc\nd"],
  ["different lines", "A\nb\nc\nd\ne", "a\nb\nc\nd\nE", "A\nb\nc\nd\nE"],
  ["an insertion and a deletion", "a\nb\nnew\nc\nd\ne", "a\nb\nc\ne", "a\nb\nnew\nc\ne"],
  ["several places each", "A\nb\nc\nD\ne", "a\nb\nC\nd\ne\nf", "A\nb\nC\nD\ne\nf"],
  ["the same line", "a\nb\ntheirs\nd\ne", "a\nb\nours\nd\ne", "a\nb\ntheirs\nours\nd\ne"],
  ["the same change", "a\nx\nc\nd\ne", "a\nx\nc\nd\ne", "a\nx\nc\nd\ne"],
  ["line ends of another system", "A\r\nb\r\nc\r\nd\r\ne", "a\nb\nc\nd\nE", "A\nb\nc\nd\nE"],
  ["a new paragraph of each", `${base}\n\ntheirs`, `${base}\n\nours`, `${base}\n\ntheirs\n\nours`],
  ["a paragraph that was only begun", `${base}\n\ntheirs`, `${base}\n\n`, `${base}\n\ntheirs\n\n`],
  ["a new line and a new paragraph", `${base}\ntheirs`, `${base}\n\nours`, `${base}\ntheirs\n\nours`],
  ["everything anew", "x", "a\nb\nc\nd\ne\nf", "x\nf"],
]
for (const [name, theirs, ours, merged] of cases) {
  test(name, () => assert.equal(mergeTexts(base, theirs, ours), merged))
}

const line = "We meet on Monday at eight."
const lineCases: readonly [name: string, theirs: string, ours: string, merged: string][] = [
  [
    "different words of a line",
    "We all meet on Monday at eight. Bring tea.",
    "We meet on Tuesday at eight.",
    "We all meet on Tuesday at eight. Bring tea.",
  ],
  [
    "the same word of a line",
    "We meet on Friday at eight.",
    "We meet on Tuesday at nine.",
    "We meet on Friday at eight.\nWe meet on Tuesday at nine.",
  ],
  ["a word of a line that is gone", `${line} Bring tea.`, "", `${line} Bring tea.\n`],
]
for (const [name, theirs, ours, merged] of lineCases) {
  test(name, () => assert.equal(mergeTexts(line, theirs, ours), merged))
}

test("a new paragraph of each between two others", () => {
  assert.equal(mergeTexts("a\n\nb", "a\n\ntheirs\n\nb", "a\n\nours\n\nb"), "a\n\ntheirs\n\nours\n\nb")
})
