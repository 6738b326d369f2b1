const WAIT = /(?:retry|try again|wait)\D{0,20}?((?:\d+(?:\.\d+)?\s*(?:ms|milli|s|m|h)[a-z]*\s*)+)/i
const LENGTHS = /(\d+(?:\.\d+)?)\s*(ms|milli|s|m|h)/gi
const UNIT_MS: Readonly<Record<string, number>> = { ms: 1, milli: 1, s: 1000, m: 60_000, h: 3_600_000 }

/**
 * How long a refused request should wait, by its header, the words of its body or the time that a router has put there.
 * Infinity: the limit is that of a day, for which Gemini names some seconds too.
 */
export function namedWaitMs(retryAfter: string | null, body: string, now = Date.now()): number | undefined {
  if (/quotaId\W+\w*PerDay/.test(body)) return Number.POSITIVE_INFINITY
  const seconds = Number(retryAfter)
  if (seconds > 0) return seconds * 1000
  const lengths = [...(WAIT.exec(body)?.[1]?.matchAll(LENGTHS) ?? [])]
  const named = lengths.reduce((sum, [, count, unit = ""]) => sum + Number(count) * UNIT_MS[unit.toLowerCase()]!, 0)
  const reset = Number(/"x-ratelimit-reset":\s*"?(\d{13})\b/i.exec(body)?.[1])
  return named || (reset > now ? reset - now : undefined)
}
