import { asText, isRecord, type JsonRecord, listOf } from "../../../common/json.ts"
import { localIsoTime } from "../../../common/localIsoTime.ts"
import type { RoutineSchedule } from "../../../common/records/automation.ts"
import { MIN_SCHEDULE_INTERVAL_MINUTES } from "../../../common/schedule.ts"
import { type ClockTime, clockValue, isoToLocalDateTime, localDateTimeToIso } from "../fields/moments.ts"
import { describeSchedule, formatMoment } from "../schedule/describeSchedule.ts"
import { REPEATS } from "./routineToolSchemas.ts"

/** What a schedule's fields are called by agents. */
const FIELDS = {
  repeat: "repeat",
  interval_minutes: "intervalMinutes",
  at_hour: "atHour",
  at_minute: "atMinute",
  weekdays: "weekdays",
  day_of_month: "dayOfMonth",
  run_at: "runAt",
  dates: "dates",
  end_at: "endAt",
} as const satisfies Readonly<Record<string, keyof RoutineSchedule>>

/** As `givenSchedule` takes it. Its moments are stored in UTC, and told by the clocks here. */
export function listedSchedule(schedule: RoutineSchedule): JsonRecord {
  const told = (moment: string) => (Number.isNaN(Date.parse(moment)) ? moment : localIsoTime(Date.parse(moment)))
  const { runAt, dates, endAt } = schedule
  const shown = { ...schedule, runAt: runAt && told(runAt), dates: dates?.map(told), endAt: endAt && told(endAt) }
  return Object.fromEntries(Object.entries(FIELDS).map(([name, field]) => [name, shown[field]]))
}

const EXAMPLE = '{"repeat":"daily","at_hour":9,"at_minute":0}'

/** The schedule that an agent describes. What it leaves out stays as it was `before`. */
export function givenSchedule(given: unknown, before: RoutineSchedule | undefined): RoutineSchedule {
  if (!isRecord(given)) {
    if (before) return before
    throw new Error(`schedule is required when creating a routine, e.g. ${EXAMPLE}.`)
  }
  const strange = Object.keys(given).find((name) => !Object.hasOwn(FIELDS, name) && asText(given[name]) !== "")
  if (strange) throw new Error(`schedule has no field "${strange}". Its fields are ${Object.keys(FIELDS).join(", ")}.`)
  const repeat = given.repeat ? REPEATS.find((known) => known === given.repeat) : before?.repeat
  if (!repeat) throw new Error(`schedule.repeat must be one of ${REPEATS.join(", ")} (got "${asText(given.repeat)}").`)

  const number = (name: string, least: number, most: number) => {
    const value = givenNumber(given[name], `schedule.${name}`, least, most)
    return value === undefined ? undefined : Math.round(value)
  }
  /** "At 8" is a whole time, and no change of the hour alone. */
  const time = () => {
    const hour = number("at_hour", 0, 23)
    const minute = number("at_minute", 0, 59)
    return {
      atHour: hour ?? before?.atHour ?? 9,
      atMinute: minute ?? (hour === undefined ? before?.atMinute : undefined),
    }
  }
  const moment = (written: unknown, field: string) => {
    const { atHour: hour, atMinute: minute = 0 } = time()
    return givenMoment(written, field, { hour, minute })
  }
  // Only what belongs to this kind: some models fill in all fields.
  const own: Readonly<Record<RoutineSchedule["repeat"], () => Partial<RoutineSchedule>>> = {
    interval: () => ({
      intervalMinutes: Math.max(
        MIN_SCHEDULE_INTERVAL_MINUTES,
        number("interval_minutes", 1, 525_600) ?? before?.intervalMinutes ?? 60,
      ),
    }),
    daily: time,
    weekly: () => ({ ...time(), weekdays: daysIn(given.weekdays) ?? before?.weekdays }),
    monthly: () => ({ ...time(), dayOfMonth: number("day_of_month", 1, 28) ?? before?.dayOfMonth }),
    once: () => ({ runAt: given.run_at ? moment(given.run_at, "run_at") : before?.runAt }),
    dates: () => ({
      dates: listOf(given.dates).length > 0 ? listOf(given.dates).map((date) => moment(date, "dates")) : before?.dates,
    }),
  }
  const endAt = given.end_at ? givenMoment(given.end_at, "end_at", LAST_MINUTE) : undefined
  // New dates are meant, also when they lie behind the end of what was repeated.
  const keepsEnd = repeat === before?.repeat || (repeat !== "once" && repeat !== "dates")
  const schedule = withoutGaps({ repeat, ...own[repeat](), endAt: endAt ?? (keepsEnd ? before?.endAt : undefined) })
  // "Every two hours" for one that runs on Tuesdays, without the word for it.
  const isGiven = (value: unknown) => (Array.isArray(value) ? value.length > 0 : Boolean(value))
  const unfit = Object.entries(FIELDS).find(([name, field]) => isGiven(given[name]) && !(field in schedule))
  if (unfit && !given.repeat)
    throw new Error(`schedule.${unfit[0]} says nothing with repeat "${repeat}". Pass the repeat that is meant.`)
  return schedule
}

function daysIn(given: unknown): readonly number[] | undefined {
  // Many count from Sunday as 0 to Sunday as 7.
  const days = listOf(given).flatMap((day) =>
    Number(day) === 7 ? 6 : (givenNumber(day, "schedule.weekdays", 0, 6) ?? []),
  )
  return days.length > 0 ? days : undefined
}

/** With its end. */
export const scheduleInWords = (schedule: RoutineSchedule): string =>
  describeSchedule(schedule) + (schedule.endAt ? `, until ${formatMoment(Date.parse(schedule.endAt))}` : "")

/** Nothing when it is left out. Throws for what is no number from `least` to `most`. */
export function givenNumber(given: unknown, name: string, least: number, most = Number.POSITIVE_INFINITY) {
  if (given === undefined || given === null || given === "") return undefined
  const number = typeof given === "boolean" ? Number.NaN : Number(given)
  if (number >= least && number <= most) return number
  const bounds = most === Number.POSITIVE_INFINITY ? `from ${least}` : `from ${least} to ${most}`
  throw new Error(`${name} takes numbers ${bounds} (got "${asText(given)}").`)
}

const LAST_MINUTE = { hour: 23, minute: 59 }

/** A day without a time is a day here, at `time`. */
function givenMoment(given: unknown, field: string, time: ClockTime): string {
  const written = asText(given).trim()
  const [, isoDay, year, month, day] = /^((\d{4})-(\d\d)-(\d\d))(?!\d)/.exec(written) ?? []
  // In "01.06.2027" nobody can tell the day from the month.
  const isClear = /^\d{4}\D|jan|feb|mar|apr|may|jun|jul|aug|sep|oct|nov|dec/i.test(written)
  const parsed = isClear ? Date.parse(written) : Number.NaN
  // The 30th of February would become a day in March.
  const isDay = !isoDay || new Date(Date.UTC(Number(year), Number(month) - 1, Number(day))).getUTCDate() === Number(day)
  if (Number.isNaN(parsed) || !isDay) {
    throw new Error(`schedule.${field} takes ISO instants such as 2030-01-31T09:00 (got "${written}").`)
  }
  if (/\d:\d/.test(written)) return written
  const local = isoDay ?? isoToLocalDateTime(new Date(parsed).toISOString()).slice(0, 10)
  return localDateTimeToIso(`${local}T${clockValue(time)}`) ?? written
}

const withoutGaps = (schedule: RoutineSchedule): RoutineSchedule =>
  Object.fromEntries(Object.entries(schedule).filter(([, value]) => value !== undefined)) as unknown as RoutineSchedule
