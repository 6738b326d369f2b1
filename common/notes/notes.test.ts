import { assert, test } from "vitest"
import { noteExcerpt } from "./noteExcerpt.ts"
import { memoryKindInfo } from "./noteKinds.ts"
import { sanitizeNoteName } from "./noteNames.ts"
import { extractWikiLinks } from "./wikilinks.ts"

const names: readonly [requested: unknown, stored: string][] = [
  ["a/b:c", "a-b-c"],
  ["a --b", "a -b"],
  ["a [[x]] b", "a -x- b"],
  [" . Report. ", "Report"],
  ["CON", "CON note"],
  ["con.txt", "con.txt"],
  ["", "Untitled"],
  [undefined, "Untitled"],
  ["...", "Untitled"],
  ["tab\there", "tab-here"],
  ["a".repeat(130), "a".repeat(120)],
  [`${"a".repeat(118)}. bcd`, "a".repeat(118)],
  [`${"a".repeat(119)}😀`, "a".repeat(119)],
  ["議".repeat(91), "議".repeat(66)],
]

for (const [requested, stored] of names) {
  test(`a note called ${JSON.stringify(requested)?.slice(0, 30)} is stored as ${stored.slice(0, 30)}`, () => {
    assert.equal(sanitizeNoteName(requested), stored)
  })
}

test("links are listed once, in the form written first", () => {
  const text =
    "See [[Acme]], [[ acme |the client]] and [[Beta#Terms]]; [[ ]] is none, nor `[[ -f x ]]` or ![[a.PNG|300]]."
  assert.deepEqual(extractWikiLinks(text), ["Acme", "Beta"])
  assert.deepEqual(extractWikiLinks(`${"[".repeat(100_000)}] ${text}`), ["Acme", "Beta"])
})

test("the excerpt is the first plain line without its markup", () => {
  assert.equal(noteExcerpt("---\n# Rates\n\n**Rate** is [[Fed Funds|FF]]\nmore"), "Rate is Fed Funds")
  assert.equal(noteExcerpt("> **See _our_** `db_main_1*`: sk_live_4e"), "See our db_main_1*: sk_live_4e")
  assert.equal(noteExcerpt("家賃は**約25%**上昇、議事録_2027_最終"), "家賃は約25%上昇、議事録_2027_最終")
  assert.equal(noteExcerpt("# Only a heading"), "")
  assert.equal(noteExcerpt("abcdef", 4), "abc…")
})

test("an unknown note type is shown as a fact", () => {
  assert.equal(memoryKindInfo("other").label, "Fact")
  assert.equal(memoryKindInfo("model").label, "Model")
})
