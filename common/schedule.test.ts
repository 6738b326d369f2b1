import { assert, test } from "vitest"
import { nextFireAt } from "./schedule.ts"

// 2026-01-14 is a Wednesday. New York is five hours behind UTC then; its clocks go forward on 2026-03-08 at 2:00 and
// back on 2026-11-01 at 2:00.
const daily = { repeat: "daily", atHour: 9, atMinute: 0 }
const weekly = (...weekdays: number[]) => ({ ...daily, repeat: "weekly", weekdays })
const monthly = (dayOfMonth: number) => ({ ...daily, repeat: "monthly", dayOfMonth })
const hourly = { repeat: "interval", intervalMinutes: 60 }

const cases = [
  ["a time of today", daily, "2026-01-14T08:59-05", "2026-01-14T09:00-05"],
  ["not the present moment", daily, "2026-01-14T09:00-05", "2026-01-15T09:00-05"],
  ["nine o'clock by default", { repeat: "daily" }, "2026-01-14T08:00-05", "2026-01-14T09:00-05"],
  ["midnight", { repeat: "daily", atHour: 0 }, "2026-01-14T08:00-05", "2026-01-15T00:00-05"],
  ["the next chosen day", weekly(0, 4), "2026-01-16T10:00-05", "2026-01-19T09:00-05"],
  ["the only day a week later", weekly(6), "2026-01-18T09:00-05", "2026-01-25T09:00-05"],
  ["Monday without a day", weekly(), "2026-01-14T09:00-05", "2026-01-19T09:00-05"],
  ["no month without the day", monthly(31), "2026-02-28T10:00-05", "2026-03-28T09:00-04"],
  ["the next year", monthly(28), "2026-12-28T10:00-05", "2027-01-28T09:00-05"],
  ["an hour from now", hourly, "2026-01-14T12:30-05", "2026-01-14T13:30-05"],
  ["at least five minutes", { ...hourly, intervalMinutes: 3 }, "2026-01-14T12:30-05", "2026-01-14T12:35-05"],
  ["one moment", { repeat: "once", runAt: "2026-01-15T00:00Z" }, "2026-01-14T12:30-05", "2026-01-15T00:00Z"],
  ["no moment that has passed", { repeat: "once", runAt: "2026-01-14T00:00Z" }, "2026-01-14T12:30-05", null],
  [
    "the earliest date ahead",
    { repeat: "dates", dates: ["2026-03-01T00:00Z", "2026-02-01T00:00Z", "2025-01-01T00:00Z", "soon"] },
    "2026-01-14T12:30-05",
    "2026-02-01T00:00Z",
  ],
  ["the end itself", { ...daily, endAt: "2026-01-15T14:00Z" }, "2026-01-14T10:00-05", "2026-01-15T09:00-05"],
  ["nothing after the end", { ...daily, endAt: "2026-01-15T13:59Z" }, "2026-01-14T10:00-05", null],
  ["the same hour after the clocks changed", weekly(6), "2026-03-07T23:00-05", "2026-03-08T09:00-04"],
  [
    "a skipped time past the change",
    { ...daily, atHour: 2, atMinute: 30 },
    "2026-03-07T23:00-05",
    "2026-03-08T03:30-04",
  ],
  ["a repeated time once", { ...daily, atHour: 1, atMinute: 30 }, "2026-10-31T23:00-04", "2026-11-01T01:30-04"],
  ["nothing of an unknown kind", { repeat: "yearly" }, "2026-01-14T10:00-05", null],
] as const

for (const [name, schedule, from, expected] of cases) {
  test(`fires at ${name}`, () => {
    const parse = (time: string) => Date.parse(time.replace(/([-+]\d\d)$/, "$1:00"))
    const next = nextFireAt(schedule, parse(from), null, "America/New_York")
    assert.equal(next && new Date(next).toISOString(), expected && new Date(parse(expected)).toISOString())
  })
}

test("intervals keep the rhythm of the last run", () => {
  const at = (time: string) => Date.parse(`2026-01-14T${time}Z`)
  assert.equal(nextFireAt(hourly, at("12:30"), at("10:00")), at("13:00"))
  assert.equal(nextFireAt(hourly, at("13:00"), at("10:00")), at("14:00"))
})

// With whole-hour, half-hour and no clock changes, also at midnight.
const zones = ["Europe/Berlin", "America/New_York", "America/Havana", "Australia/Lord_Howe", "Asia/Kolkata", "UTC"]

for (const timeZone of zones) {
  test(`fires once on every day of a year in ${timeZone}`, () => {
    const dayOf = new Intl.DateTimeFormat("en-CA", { timeZone, dateStyle: "short" })
    for (const [atHour, atMinute] of [
      [0, 0],
      [2, 30],
      [9, 0],
    ]) {
      const days: string[] = []
      for (let time = Date.parse("2026-01-01T12:00Z"); days.length < 366; ) {
        time = nextFireAt({ repeat: "daily", atHour, atMinute }, time, time, timeZone)!
        days.push(dayOf.format(time))
      }
      const first = Date.parse(days[0]!)
      const expected = days.map((_, index) => new Date(first + index * 86_400_000).toISOString().slice(0, 10))
      assert.deepEqual(days, expected)
    }
  })
}
