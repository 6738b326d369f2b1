import { assert, test } from "vitest"
import type { MemoryNote } from "../../../common/records/memory.ts"
import { timeAgoWithWeeks } from "./timeAgoWithWeeks.ts"
import { completeWikilink, suggestNotes, wikilinkQuery } from "./wikilinkQuery.ts"

const queries: readonly [textBeforeCaret: string, query: string | null][] = [
  ["See [[pri", "pri"],
  ["[[", ""],
  ["[[Pricing]] and", null],
  ["[[one\ntwo", null],
  ["[one", null],
]

test.each(queries)("a link that is being typed: %j", (text, query) => {
  assert.equal(wikilinkQuery(`${text} and more`, text.length)?.text ?? null, query)
})

test("a suggestion closes the link and leaves the caret behind it", () => {
  const notes = ["Pricing", "Own prices", "Other"].map((name) => ({ name }) as MemoryNote)
  const [found, ...others] = suggestNotes(" PRI", notes, "own PRICES")
  assert.equal(found?.name, "Pricing")
  assert.lengthOf(others, 0)
  const draft = "See [[pri for it"
  const completed = completeWikilink(draft, 9, wikilinkQuery(draft, 9)!, "Pricing")
  assert.deepEqual(completed, { draft: "See [[Pricing]] for it", caret: 15 })
})

const minute = 60_000
const ages = [
  [minute - 1, "just now"],
  [59 * minute, "59m ago"],
  [60 * minute, "1h ago"],
  [47 * 60 * minute, "1d ago"],
  [8 * 24 * 60 * minute, "1w ago"],
  [29 * 24 * 60 * minute, "4w ago"],
  [-minute, "just now"],
] as const

test.each(ages)("%i ms ago is %s", (age, text) => {
  assert.equal(timeAgoWithWeeks(1e12 - age, 1e12), text)
})
