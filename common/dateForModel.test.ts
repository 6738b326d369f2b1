import { assert, test } from "vitest"
import { dateForModel, timeForModel } from "./dateForModel.ts"

test.each(["th", "fa-u-nu-latn", "ar-SA-u-nu-latn", "de"])("a model is told the year of files in %s", (language) => {
  assert.include(dateForModel(new Date(2026, 11, 29), { month: "long", year: "numeric" }, language), "2026")
})

test("a model is told the day and the hour of the zone in which it works", () => {
  const now = new Date("2026-03-31T23:30:00Z")
  const told = ["UTC", "Asia/Kolkata"].map((zone) => timeForModel(now, zone))
  assert.match(told[0]!, /Tuesday.*31.* between 23:00 and 24:00 \(time zone UTC\)/)
  assert.match(told[1]!, /Wednesday.* 1\b.* between 5:00 and 6:00 \(time zone Asia\//)
})
