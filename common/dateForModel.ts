/** In the user's language, and in the calendar in which files and schedules count: in Thailand, 2026 is the year 2569. */
export const dateForModel = (now: Date, parts: Intl.DateTimeFormatOptions = {}, language?: string): string =>
  now.toLocaleDateString(language, { ...parts, calendar: "gregory" })

const DAY = { weekday: "long", day: "numeric", month: "long", year: "numeric" } as const

/**
 * What each model is told that starts on some work; without a zone by the clocks of this computer. No minutes: a chat's
 * prompt stays the same for an hour, so that its provider need not read all of it anew.
 */
export function timeForModel(now: Date, timeZone = new Intl.DateTimeFormat().resolvedOptions().timeZone): string {
  const hour = Number(now.toLocaleTimeString("en", { hour: "numeric", hourCycle: "h23", timeZone }))
  const date = dateForModel(now, { ...DAY, timeZone })
  return `Today's date is ${date}, and it is between ${hour}:00 and ${hour + 1}:00 (time zone ${timeZone}).`
}
