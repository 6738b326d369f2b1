import { assert, test } from "vitest"
import { parseRange } from "./byteRange.ts"

const none = { unsatisfiable: true } as const
const cases: readonly [header: string | undefined, expected: ReturnType<typeof parseRange>][] = [
  [undefined, null],
  ["bytes=0-", { start: 0, end: 999 }],
  ["bytes=10-19", { start: 10, end: 19 }],
  ["bytes=990-2000", { start: 990, end: 999 }],
  ["bytes=-500", { start: 500, end: 999 }],
  ["bytes=-5000", { start: 0, end: 999 }],
  ["bytes=-0", none],
  ["bytes=1000-", none],
  ["bytes=20-10", null],
  ["bytes=0-1,5-6", null],
  ["lines=0-1", null],
]
for (const [header, expected] of cases) {
  test(`${header} of 1,000 bytes`, () => assert.deepEqual(parseRange(header, 1000), expected))
}
test("an empty file has no part to answer", () => assert.deepEqual(parseRange("bytes=0-", 0), none))
