import { assert, test } from "vitest"
import { wholeLetters } from "./wholeLetters.ts"

test.each([
  ["रिपोर्ट", 2, "रि"],
  ["रिपोर्ट", 1, ""],
  ["ที่นี่", 4, "ที่"],
  ["ab👩‍👩‍👧", 5, "ab"],
  ["Report", 3, "Rep"],
  ["रि", 2, "रि"],
])("of %j %i characters at most are %j", (text, length, expected) => assert.equal(wholeLetters(text, length), expected))
