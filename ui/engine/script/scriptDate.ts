import { localIsoTime } from "../../../common/localIsoTime.ts"

const DAY_MS = 86_400_000

/** Those that scripts have made of a day alone, which counts from midnight in London, wherever the computer stands. */
const days = new WeakSet<object>()
/** Whether the script counts with such days: "30 days after 2026-03-01" is one too. */
let countsDays = false

const isDay = (text: unknown) => typeof text === "string" && /^\s*\d{4}-\d{2}-\d{2}\s*$/.test(text)

export function noteDay(made: unknown, [from]: readonly unknown[]): void {
  countsDays ||= isDay(from)
  const isMeant = isDay(from) || (from instanceof Date && days.has(from)) || (typeof from === "number" && countsDays)
  if (made instanceof Date && isMeant) days.add(made)
}

/** What the script's `Date` can do. */
export const dateMembers = {
  now: Date.now,
  parse(text: string) {
    countsDays ||= isDay(text)
    return Date.parse(text)
  },
  UTC(...parts: Parameters<typeof Date.UTC>) {
    countsDays = true
    return Date.UTC(...parts)
  },
}

/** As tools and the model get it: a day as it was meant, and a moment as the clocks here show it. */
export function dateText(date: Date): string {
  const time = date.getTime()
  return days.has(date) && time % DAY_MS === 0 ? date.toISOString().slice(0, 10) : localIsoTime(time)
}

/** A date in JSON would otherwise be one of London, where a day in Berlin begins on the evening before. */
export const jsonOf = (value: unknown, indent?: string | number): string | undefined =>
  JSON.stringify(
    value,
    function (this: Readonly<Record<string, unknown>>, key, part) {
      const own = this[key]
      return own instanceof Date && part !== null ? dateText(own) : part
    },
    indent,
  )
