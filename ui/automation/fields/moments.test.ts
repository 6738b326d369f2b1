import { expect, test } from "vitest"
import {
  clockValueLabel,
  daysInMonth,
  firstWeekday,
  isoToLocalDateTime,
  localDateTimeToIso,
  moveMonth,
  parseTypedTime,
} from "./moments.ts"

test.each([
  ["9", "09:00"],
  ["930", "09:30"],
  ["1230", "12:30"],
  ["9.30 pm", "21:30"],
  ["9 P.M.", "21:00"],
  ["12am", "00:00"],
  ["12p", "12:00"],
  ["0:15", "00:15"],
  ["17:05", "17:05"],
  ["13pm", null],
  ["0am", null],
  ["9:5", null],
  ["24:00", null],
  ["9:60", null],
  ["9m", null],
  ["noon", null],
  ["", null],
])("the typed time %j means %j", (typed, value) => {
  expect(parseTypedTime(typed)).toBe(value)
})

test("clock times read on the 12-hour clock", () => {
  expect(["13:05", "00:30", "12:00", "7:5"].map(clockValueLabel)).toEqual([
    "1:05 PM",
    "12:30 AM",
    "12:00 PM",
    "9:00 AM",
  ])
})

test("a picked moment comes back from its ISO text", () => {
  expect(isoToLocalDateTime(localDateTimeToIso("2026-03-05T09:07"))).toBe("2026-03-05T09:07")
  expect([isoToLocalDateTime("soon"), localDateTimeToIso("2026-03-05 soon"), localDateTimeToIso("")]).toEqual([
    "",
    undefined,
    undefined,
  ])
})

test("months follow each other across the year, each with its own days", () => {
  expect(moveMonth({ year: 2026, month: 11 }, 1)).toEqual({ year: 2027, month: 0 })
  expect(daysInMonth({ year: 2028, month: 1 })).toBe(29)
  expect([firstWeekday({ year: 2026, month: 1 }), firstWeekday({ year: 2026, month: 7 })]).toEqual([0, 6])
})
