import { isRecord, type JsonRecord, listOf } from "./json.ts"
import type { RoutineSchedule } from "./records/automation.ts"

export const MIN_SCHEDULE_INTERVAL_MINUTES = 5
const MAX_INTERVAL_MINUTES = 525_600

const minuteMs = 60_000

/** Whole minutes from 5 to a year; an hour when there is no value. */
export const clampInterval = (minutes: unknown): number =>
  wholeWithin(minutes || 60, MIN_SCHEDULE_INTERVAL_MINUTES, MAX_INTERVAL_MINUTES)

/**
 * The first moment after `from` at which a schedule fires; null when it never does again. `last` is when it last fired:
 * intervals keep its rhythm. Hours and days are those of the computer, or of the time zone named.
 */
export function nextFireAt(schedule: unknown, from: number, last?: number | null, timeZone?: string): number | null {
  if (!isRecord(schedule)) return null
  const next = candidate(schedule as Partial<RoutineSchedule>, from, last || from, timeZone)
  const end = Date.parse(String(schedule.endAt ?? ""))
  return next === null || next > end ? null : next
}

const DAY_MS = 24 * 60 * minuteMs

/**
 * When a schedule that is to fire at `next` does so after somebody has set the computer's clock or its time zone. A clock
 * that went back by less than a day brings no time twice.
 */
export function nextFireByTheClock(
  schedule: RoutineSchedule | JsonRecord,
  next: number,
  now: number,
  last = 0,
): number | null {
  switch (schedule.repeat) {
    case "interval":
      return Math.min(next, now + clampInterval(schedule.intervalMinutes) * minuteMs)
    case "daily":
    case "weekly":
    case "monthly":
      return nextFireAt(schedule, last < now + DAY_MS ? Math.max(now, last) : now)
    default:
      return next
  }
}

function candidate(
  schedule: Partial<RoutineSchedule>,
  from: number,
  base: number,
  timeZone: string | undefined,
): number | null {
  switch (schedule.repeat) {
    case "once":
      return earliestAfter(from, [schedule.runAt])
    case "dates":
      return earliestAfter(from, listOf(schedule.dates))
    case "interval": {
      const step = clampInterval(schedule.intervalMinutes) * minuteMs
      return base + step > from ? base + step : from + step - ((from - base) % step)
    }
    case "daily":
    case "weekly":
    case "monthly":
      return wallClockTimes(schedule, from, timeZone).find((time) => time > from) ?? null
    default:
      return null
  }
}

/** Every moment that could be next, in order. Days are counted on the calendar, so a clock change keeps the hour. */
function wallClockTimes(schedule: Partial<RoutineSchedule>, from: number, timeZone: string | undefined): number[] {
  const clock = clockOf(timeZone)
  const today = clock.read(from)
  const [hour, minute] = [wholeWithin(schedule.atHour ?? 9, 0, 23), wholeWithin(schedule.atMinute ?? 0, 0, 59)]
  if (schedule.repeat === "monthly") {
    const day = wholeWithin(schedule.dayOfMonth || 1, 1, 28)
    return [0, 1].map((months) => clock.moment(today.year, today.month + months, day, hour, minute))
  }
  const chosen = schedule.repeat === "weekly" ? chosenDays(schedule.weekdays) : null
  return Array.from({ length: 8 }, (_, days) => today.day + days)
    .filter((day) => !chosen || chosen.has(ourDay(today.year, today.month, day)))
    .map((day) => clock.moment(today.year, today.month, day, hour, minute))
}

const chosenDays = (weekdays: unknown): Set<number> => {
  const days = listOf(weekdays).map((day) => wholeWithin(day, 0, 6))
  return new Set(days.length > 0 ? days : [0])
}

/** Monday is 0. */
const ourDay = (year: number, month: number, day: number): number =>
  (new Date(Date.UTC(year, month, day)).getUTCDay() + 6) % 7

function earliestAfter(from: number, times: readonly unknown[]): number | null {
  const ahead = times.map((time) => Date.parse(String(time ?? ""))).filter((time) => time > from)
  return ahead.length > 0 ? Math.min(...ahead) : null
}

function wholeWithin(value: unknown, least: number, most: number): number {
  const number = Number(value)
  return Math.min(most, Math.max(least, Number.isNaN(number) ? 0 : Math.round(number)))
}

// ---- wall clocks ----

/** January is 0. */
export interface WallTime {
  readonly year: number
  readonly month: number
  readonly day: number
  readonly hour: number
  readonly minute: number
}

interface WallClock {
  read(time: number): WallTime
  /** A time that a clock change skips is moved past it; of one that comes twice the first counts. */
  moment(year: number, month: number, day: number, hour: number, minute: number): number
}

const clocks = new Map<string, WallClock>()

/** The clocks of the time zone that is named, else of the computer. */
export function clockOf(named: string | undefined): WallClock {
  // That of the computer may change while it runs.
  const timeZone = named ?? new Intl.DateTimeFormat().resolvedOptions().timeZone
  let clock = clocks.get(timeZone)
  if (!clock) {
    clock = makeClock(timeZone)
    clocks.set(timeZone, clock)
  }
  return clock
}

function makeClock(timeZone: string): WallClock {
  const numeric = { year: "numeric", month: "numeric", day: "numeric", hour: "numeric", minute: "numeric" } as const
  const format = new Intl.DateTimeFormat("en-US", { ...numeric, second: "numeric", hourCycle: "h23", timeZone })

  /** What a clock on the wall shows, as if it were UTC. */
  function shown(time: number): number {
    const parts = Object.fromEntries(format.formatToParts(time).map(({ type, value }) => [type, Number(value)]))
    return Date.UTC(parts.year!, parts.month! - 1, parts.day!, parts.hour!, parts.minute!, parts.second!)
  }
  const offset = (time: number) => shown(time) - Math.floor(time / 1000) * 1000

  return {
    read(time) {
      const date = new Date(shown(time))
      return {
        year: date.getUTCFullYear(),
        month: date.getUTCMonth(),
        day: date.getUTCDate(),
        hour: date.getUTCHours(),
        minute: date.getUTCMinutes(),
      }
    },
    moment(year, month, day, hour, minute) {
      const wanted = Date.UTC(year, month, day, hour, minute)
      const dayMs = 24 * 60 * minuteMs
      const [before, after] = [wanted - offset(wanted - dayMs), wanted - offset(wanted + dayMs)]
      return shown(before) === wanted || shown(after) !== wanted ? before : after
    },
  }
}
