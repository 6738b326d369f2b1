/** In the user's language, and in the calendar in which files and schedules count: in Thailand, 2026 is the year 2569. */
export const dateForModel = (now: Date, parts: Intl.DateTimeFormatOptions = {}, language?: string): string =>
  now.toLocaleDateString(language, { ...parts, calendar: "gregory" })
