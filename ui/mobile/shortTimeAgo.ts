import { dateText } from "../kit/display/facts.ts"

const MINUTE_MS = 60_000
const HOUR_MS = 60 * MINUTE_MS
const DAY_MS = 24 * HOUR_MS

/** An age that fits beside a name: "now", "12m", "3h", "5d", and after a week the day itself. */
export function shortTimeAgo(at: number | string, now = Date.now()): string {
  const time = typeof at === "number" ? at : Date.parse(at)
  if (!Number.isFinite(time)) return ""
  const age = now - time
  if (age < MINUTE_MS) return "now"
  if (age < HOUR_MS) return `${Math.floor(age / MINUTE_MS)}m`
  if (age < DAY_MS) return `${Math.floor(age / HOUR_MS)}h`
  if (age < 7 * DAY_MS) return `${Math.floor(age / DAY_MS)}d`
  return dateText(time, { month: "short", day: "numeric" })
}
