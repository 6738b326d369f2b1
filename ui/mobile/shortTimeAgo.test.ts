import { assert, test } from "vitest"
import { shortTimeAgo } from "./shortTimeAgo.ts"

const now = Date.parse("2026-03-20T12:00:00Z")
const ages = [
  ["2026-03-20T12:05:00Z", "now"], // the clocks of two computers differ
  ["2026-03-20T11:59:01Z", "now"],
  ["2026-03-20T11:01:00Z", "59m"],
  ["2026-03-19T12:00:01Z", "23h"],
  ["2026-03-13T12:00:01Z", "6d"],
  ["soon", ""],
] as const

for (const [at, expected] of ages) {
  test(`${at} is "${expected}"`, () => assert.equal(shortTimeAgo(at, now), expected))
}

test("after a week the day is named", () => assert.match(shortTimeAgo("2026-03-01T12:00:00Z", now), /Mar/))
