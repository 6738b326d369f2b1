import { assert, test } from "vitest"
import { appendDictation } from "./appendDictation.ts"
import { dictatedDraft } from "./dictatedDraft.ts"

const cases = [
  ["a sentence goes on", "Send it to", "The whole team.", "Send it to the whole team."],
  ["a new sentence keeps its capital", "Send it.", "Then call me.", "Send it. Then call me."],
  ["also behind a quotation", "He said “no.” ", "Then he left.", "He said “no.” Then he left."],
  ["names keep theirs", "Ask", "Berta about it", "Ask Berta about it"],
  ["so does I", "and", "I agree", "and I agree"],
  ["and what is written in capitals", "read", "THE MANUAL", "read THE MANUAL"],
  ["white space is enough of a gap", "one\n", " Two ", "one\nTwo"],
  ["nothing changes nothing", "one ", "  ", "one "],
  ["the first words stand alone", "", " The start ", "The start"],
] as const

for (const [name, base, addition, expected] of cases) {
  test(name, () => {
    assert.equal(appendDictation(base, addition), expected)
  })
}

test("a draft ends in what is certain, and then in what is still being heard", () => {
  assert.equal(dictatedDraft("Dear Ada,", "We are late", "But not by much"), "Dear Ada, we are late but not by much")
  assert.equal(dictatedDraft("Dear Ada,", "", ""), "Dear Ada,")
})
