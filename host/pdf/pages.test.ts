import { assert, expect, test } from "vitest"
import { parsePages } from "./pageRange.ts"

test.each([
  ["", "1 2 3 4 5 6 7 8 9 10 11 12"],
  [" All", "1 2 3 4 5 6 7 8 9 10 11 12"],
  ["2,4,9", "2 4 9"],
  ["10-", "10 11 12"],
  ["1 - 3", "1 2 3"],
  ["0-2", "1 2"],
  ["9-100", "9 10 11 12"],
  [",,3,", "3"],
  ["3,2,40,2-3", "2 3"],
])("%j of 12 pages are %s", (spec, pages) => assert.equal(parsePages(spec, 12).join(" "), pages))

test.each([
  ["40", 'No pages in this document match "40" (it has 12).'],
  ["5-3", 'No pages in this document match "5-3" (it has 12).'],
  ["1, a-b", '" a-b" is not a page or range. Use forms like "3", "1-5", "2,4,9" or "10-".'],
  ["3.5", '"3.5" is not a page or range.'],
])("%j is refused", (spec, sentence) => expect(() => parsePages(spec, 12)).toThrow(sentence))
