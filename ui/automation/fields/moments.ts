import { clockOf, type WallTime } from "../../../common/schedule.ts"
import { formatClock } from "../schedule/describeSchedule.ts"

// ---- clock times: "HH:MM" on the 24-hour clock ----

export interface ClockTime {
  readonly hour: number
  readonly minute: number
}

const pad2 = (value: number): string => String(value).padStart(2, "0")

export const clockValue = ({ hour, minute }: ClockTime): string => `${pad2(hour)}:${pad2(minute)}`

/** 9:00 for anything that is not a time. */
export function parseClockValue(text: string): ClockTime {
  const [, hour, minute] = /^(\d{1,2}):(\d{2})$/.exec(text) ?? [null, "9", "0"]
  return { hour: Math.min(23, Number(hour)), minute: Math.min(59, Number(minute)) }
}

export function clockValueLabel(text: string): string {
  const { hour, minute } = parseClockValue(text)
  return formatClock(hour, minute)
}

/** Reads a time the way people write it: 9, 930, 9.30 pm, 12am, 17:05. */
export function parseTypedTime(text: string): string | null {
  const typed = /^(\d{1,2})(?::?(\d{2}))?(?:([ap])m?)?$/.exec(text.toLowerCase().replace(/[.\s]/g, ""))
  if (!typed) return null
  const [hour, minute] = [Number(typed[1]), Number(typed[2] ?? 0)]
  const half = typed[3]
  if (minute > 59 || (half ? hour < 1 || hour > 12 : hour > 23)) return null
  return clockValue({ hour: half ? (hour % 12) + (half === "p" ? 12 : 0) : hour, minute })
}

// ---- local moments: "YYYY-MM-DDTHH:MM" ----

export function parseLocalDateTime(text: string): WallTime | null {
  const parts = /^(\d{4})-(\d{2})-(\d{2})T(\d{2}):(\d{2})$/.exec(text)?.slice(1).map(Number)
  if (!parts) return null
  const [year, month, day, hour, minute] = parts as [number, number, number, number, number]
  return { year, month: month - 1, day, hour, minute }
}

export const localDateTimeValue = ({ year, month, day, ...time }: WallTime): string =>
  `${year}-${pad2(month + 1)}-${pad2(day)}T${clockValue(time)}`

/** As the clocks of the time zone show it, or those of the computer. */
export function isoToLocalDateTime(iso: string | null | undefined, timeZone?: string): string {
  const time = Date.parse(iso ?? "")
  return Number.isNaN(time) ? "" : localDateTimeValue(clockOf(timeZone).read(time))
}

export function localDateTimeToIso(text: string | undefined, timeZone?: string): string | undefined {
  const shown = parseLocalDateTime(text ?? "")
  if (!shown) return undefined
  const { year, month, day, hour, minute } = shown
  return new Date(clockOf(timeZone).moment(year, month, day, hour, minute)).toISOString()
}

// ---- months ----

export const MONTH_NAMES = [
  "January",
  "February",
  "March",
  "April",
  "May",
  "June",
  "July",
  "August",
  "September",
  "October",
  "November",
  "December",
] as const

export const WEEKDAY_INITIALS = ["Su", "Mo", "Tu", "We", "Th", "Fr", "Sa"] as const

export interface Month {
  readonly year: number
  /** January is 0. */
  readonly month: number
}

export function moveMonth({ year, month }: Month, by: 1 | -1): Month {
  const moved = new Date(year, month + by, 1)
  return { year: moved.getFullYear(), month: moved.getMonth() }
}

export const daysInMonth = ({ year, month }: Month): number => new Date(year, month + 1, 0).getDate()

/** How many days of the week lie before the first, counted from Sunday. */
export const firstWeekday = ({ year, month }: Month): number => new Date(year, month, 1).getDay()
