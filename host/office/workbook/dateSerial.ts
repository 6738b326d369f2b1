const FORM = /^\d{4}-\d{2}-\d{2}(?:[T ]\d{2}:\d{2}(?::\d{2}(?:\.\d+)?)?(Z|[+-]\d{2}:?\d{2})?)?$/i
const DAY_MS = 86_400_000
const DAYS_TO_1970 = 25_569

/**
 * A date as workbooks count it, in days; nothing when it is none. Without a time zone the date and time are taken as they
 * are written, wherever the computer stands.
 */
export function dateSerial(value: unknown): number | undefined {
  const text = String(value).trim()
  const form = FORM.exec(text)
  if (!form) return undefined
  const [date] = text.split(/[T ]/i)
  const hasZone = form[1] !== undefined || text === date
  const time = Date.parse(`${text.replace(" ", "T")}${hasZone ? "" : "Z"}`)
  // Some engines read the 31st of April as the 1st of May.
  const isReal = new Date(`${date}T00:00Z`).toJSON()?.startsWith(date!) ?? false
  return isReal && !Number.isNaN(time) ? Math.floor(time / 1000) / (DAY_MS / 1000) + DAYS_TO_1970 : undefined
}
