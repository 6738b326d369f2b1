import { expect, test } from "vitest"
import { movedPlace } from "./movedPlace.ts"

// "|" is the caret.
const cases = [
  ["a line before it has come", "One\nTwo| three", "Zero\nOne\nTwo| three"],
  ["lines before and behind it have changed", "One\nTwo| three\nFour", "1\nTwo| three\n4\n5"],
  ["its own line has grown before it", "One\nTwo| three", "One\nAnd two, two| three"],
  ["its own line has grown behind it", "One\nTwo| three", "One\nTwo| or three"],
  ["somebody has gone on at the end", "One\nTwo|", "One\nTwo|\nThree"],
  ["a paragraph has come behind the one that was begun", "One\n\n|", "One\n\n|\n\nTwo"],
  ["words were dictated behind it", "One\nTwo|", "One\nTwo three|"],
  ["its words are gone", "One\nTwo| three\nFour", "One\n|Four"],
] as const

test.each(cases)("the caret stays at its words when %s", (_name, before, after) => {
  const place = movedPlace(before.indexOf("|"), before.replace("|", ""), after.replace("|", ""))
  expect(`${after.replace("|", "").slice(0, place)}|`).toBe(after.slice(0, after.indexOf("|") + 1))
})
