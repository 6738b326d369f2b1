import { assert, test } from "vitest"
import { daysAgoLabel, lastUsedPhrase } from "./dayPhrases.ts"

const now = Date.parse("2026-03-20T12:00")
const hour = 3_600_000

const cases = [
  ["never", 0, /^$/, /^$/],
  ["a clock that was set back", now + hour, /^today$/, /^today at /],
  ["23 hours, whatever the calendar says", now - 23 * hour, /^today$/, /^today at 0?1:00/],
  ["25 hours", now - 25 * hour, /^yesterday$/, /^yesterday$/],
  ["29 days", now - 29 * 24 * hour, /^29 days ago$/, /^29 days ago$/],
  ["30 days", now - 30 * 24 * hour, /2026/, /^on .*2026/],
] as const

test.each(cases)("%s", (_name, moment, label, phrase) => {
  assert.match(daysAgoLabel(moment, now), label)
  assert.match(lastUsedPhrase(moment, now), phrase)
})
