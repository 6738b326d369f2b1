import { dateText } from "../kit/display/facts.ts"

const DAY_MS = 86_400_000

/** "yesterday", "5 days ago", or the date. "" for never. */
export function daysAgoLabel(moment: number, now = Date.now()): string {
  return moment ? phrase(moment, now, "today", "") : ""
}

/** The same with the time of today's use, to follow "last". */
export function lastUsedPhrase(moment: number, now = Date.now()): string {
  if (!moment) return ""
  const time = new Date(moment).toLocaleTimeString([], { hour: "2-digit", minute: "2-digit" })
  return phrase(moment, now, `today at ${time}`, "on ")
}

/** Whole days have passed, whatever the calendar says. */
function phrase(moment: number, now: number, today: string, beforeDate: string): string {
  const days = Math.floor((now - moment) / DAY_MS)
  if (days < 1) return today
  if (days === 1) return "yesterday"
  return days < 30 ? `${days} days ago` : beforeDate + dateText(moment)
}
