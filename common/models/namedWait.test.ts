import { assert, test } from "vitest"
import { namedWaitMs } from "./namedWait.ts"

test.each([
  ["a header", "7", "Please retry in 36s.", 7000],
  ["Gemini's sentence", null, "You exceeded your current quota. Please retry in 36.4s.", 36_400],
  ["Gemini's details", null, '{"@type":"type.googleapis.com/google.rpc.RetryInfo","retryDelay":"36s"}', 36_000],
  ["Gemini's quota of a day", null, '"quotaId":"GenerateRequestsPerDayPerModel"},{"retryDelay":"3s"', Infinity],
  ["OpenAI's sentence", null, "Limit 3, Used 3, Requested 1. Please try again in 20s.", 20_000],
  ["a short wait", null, "Please try again in 250ms.", 250],
  ["Groq's sentence", null, "Please try again in 7m12.5s. Need more tokens?", 432_500],
  ["whole words", null, "Retry after 2 minutes", 120_000],
  ["OpenRouter's time", null, '{"headers":{"X-RateLimit-Reset":"1800000030000"}}', 30_000],
  ["a day as the header", "Wed, 21 Oct 2026 07:28:00 GMT", "Slow down.", undefined],
  ["no wait", null, "Please retry later. Limit: 30 requests", undefined],
])("the wait in %s", (_name, header, body, waitMs) => {
  assert.equal(namedWaitMs(header, body, 1_800_000_000_000), waitMs)
})
