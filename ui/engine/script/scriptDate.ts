import { localIsoTime } from "../../../common/localIsoTime.ts"

const DAY_MS = 86_400_000

type Locales = Intl.LocalesArgument
type Options = Intl.DateTimeFormatOptions

/**
 * What a script makes of a day alone, such as "2026-03-01". That is midnight in London, and in America the evening before.
 * It reads as the day that is meant wherever the computer stands, until it gets an hour and becomes a moment here.
 */
class Day extends Date {
  #hasHour = false

  static is = (date: Date): boolean => #hasHour in date && !date.#hasHour && date.getTime() % DAY_MS === 0

  get #here(): Date {
    if (!Day.is(this)) return new Date(this.getTime())
    return new Date(this.getUTCFullYear(), this.getUTCMonth(), this.getUTCDate())
  }

  override getFullYear(): number {
    return this.#here.getFullYear()
  }
  override getMonth(): number {
    return this.#here.getMonth()
  }
  override getDate(): number {
    return this.#here.getDate()
  }
  override getDay(): number {
    return this.#here.getDay()
  }
  override getHours(): number {
    return this.#here.getHours()
  }
  override toString(): string {
    return this.#here.toString()
  }
  override toDateString(): string {
    return this.#here.toDateString()
  }
  override toLocaleDateString(locales?: Locales, options?: Options): string {
    return (options?.timeZone ? new Date(this) : this.#here).toLocaleDateString(locales, options)
  }
  override toLocaleString(locales?: Locales, options?: Options): string {
    return (options?.timeZone ? new Date(this) : this.#here).toLocaleString(locales, options)
  }

  override setFullYear(...to: Parameters<Date["setFullYear"]>): number {
    return Day.is(this) ? super.setUTCFullYear(...to) : super.setFullYear(...to)
  }
  override setMonth(...to: Parameters<Date["setMonth"]>): number {
    return Day.is(this) ? super.setUTCMonth(...to) : super.setMonth(...to)
  }
  override setDate(to: number): number {
    return Day.is(this) ? super.setUTCDate(to) : super.setDate(to)
  }
  override setHours(...to: Parameters<Date["setHours"]>): number {
    super.setTime(this.#here.getTime())
    this.#hasHour = true
    return super.setHours(...to)
  }
}

/** Whether the script counts with days: "30 days after 2026-03-01" is one too. */
let countsDays = false

const isDay = (text: unknown) => typeof text === "string" && /^\s*\d{4}-\d{2}-\d{2}\s*$/.test(text)

/** What `new` gives a script. */
export function asMeant(made: unknown, [from]: readonly unknown[]): unknown {
  countsDays ||= isDay(from)
  const isMeant = isDay(from) || (from instanceof Date && Day.is(from)) || (typeof from === "number" && countsDays)
  return made instanceof Date && isMeant && made.getTime() % DAY_MS === 0 ? new Day(made) : made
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
export const dateText = (date: Date): string =>
  Day.is(date) ? date.toISOString().slice(0, 10) : localIsoTime(date.getTime())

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
