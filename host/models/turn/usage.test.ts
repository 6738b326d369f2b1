import { expect, test } from "vitest"
import { mergeUsage } from "./usage.ts"

test("an unknown cost stays unknown when a turn takes two attempts", () => {
  const tokens = { prompt_tokens: 5 }
  expect(mergeUsage(tokens, tokens)).not.toHaveProperty("cost")
  expect(mergeUsage({ ...tokens, cost: 2 }, { ...tokens, cost: 1 })).toMatchObject({ prompt_tokens: 10, cost: 3 })
})
