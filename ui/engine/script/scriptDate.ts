import { localIsoTime } from "../../../common/localIsoTime.ts"

const DAY_MS = 86_400_000

/** Those that scripts have made of a day alone, which counts from midnight in London, wherever the computer stands. */
const days = new WeakSet<object>()

export function noteDay(made: unknown, [from]: readonly unknown[]): void {
  const isDay =
    typeof from === "string" ? /^\s*\d{4}-\d{2}-\d{2}\s*$/.test(from) : from instanceof Date && days.has(from)
  if (made instanceof Date && isDay) days.add(made)
}

/** As a tool gets it: a day as it was meant, and a moment as the clocks here show it. */
export function dateText(date: Date): string {
  const time = date.getTime()
  return days.has(date) && time % DAY_MS === 0 ? date.toISOString().slice(0, 10) : localIsoTime(time)
}
