import { assert, test } from "vitest"
import type { JsonRecord } from "../json.ts"
import { type ModelPrice, priceOf, withCost } from "./cost.ts"

const price = { inUsd: 2.5, outUsd: 10, cachedUsd: 0.25 }
const tokens = { prompt_tokens: 1_000_000, completion_tokens: 100_000 }

type Case = readonly [name: string, usage: JsonRecord, price: ModelPrice | undefined, cost?: number]

const cases: readonly Case[] = [
  ["a reported cost counts, whatever the price", { ...tokens, cost: 0.5 }, price, 0.5],
  ["Perplexity reports a record", { ...tokens, cost: { request_cost: 0.006, total_cost: 0.008 } }, undefined, 0.008],
  ["DeepInfra reports an estimate", { ...tokens, estimated_cost: 0.01 }, undefined, 0.01],
  [
    "OpenRouter's fee counts beside what another provider's own key pays",
    { ...tokens, cost: 0.1, is_byok: true, cost_details: { upstream_inference_cost: 2 } },
    undefined,
    2.1,
  ],
  ["tokens are reckoned by the price", tokens, price, 3.5],
  ["Moonshot counts what it had read before at the top", { ...tokens, cached_tokens: 800_000 }, price, 0.5 + 0.2 + 1],
  ["Mistral has a name of its own for it", { ...tokens, num_cached_tokens: 800_000 }, price, 0.5 + 0.2 + 1],
  [
    "what was read before costs less",
    { ...tokens, prompt_tokens_details: { cached_tokens: 800_000 } },
    price,
    0.5 + 0.2 + 1,
  ],
  ["Google leaves its thinking out of the answer's tokens", { ...tokens, total_tokens: 1_200_000 }, price, 4.5],
  ["the other protocol's names", { input_tokens: 1_000_000, output_tokens: 100_000 }, price, 3.5],
  ["without a price nobody knows", tokens, undefined],
  ["an empty price is none", tokens, {}],
]

for (const [name, usage, known, expected] of cases) {
  test(name, () => {
    const { cost } = withCost(usage, known)
    if (expected === undefined) assert.isUndefined(cost)
    else assert.closeTo(Number(cost), expected, 1e-9)
  })
}

test("a cost that was put into the usage stays the same when it is read again", () => {
  const usage = { ...tokens, cost: 0.1, cost_details: { upstream_inference_cost: 2 } }
  assert.equal(withCost(withCost(usage, undefined), undefined).cost, 2.1)
})

test("a price is found under the model's dated name", () => {
  assert.equal(priceOf("claude-haiku-4-5", { "claude-haiku-4-5-20251001": price, "gpt-4o": {} }), price)
})
