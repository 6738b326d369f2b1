import { isRecord, type JsonRecord, recordOf } from "../json.ts"
import { plainName } from "./fittingModel.ts"

/** US dollars for a million tokens. */
export interface ModelPrice {
  readonly inUsd?: number
  readonly outUsd?: number
  /** For what the provider had read before; without it that costs the same. */
  readonly cachedUsd?: number
}

/** By the ids of a provider's models. */
export type ModelPrices = Readonly<Record<string, ModelPrice>>

/** Providers list a model under several names, with and without the day of its release. */
export function priceOf(model: string, prices: ModelPrices): ModelPrice | undefined {
  const name = plainName(model)
  return prices[model] ?? Object.entries(prices).find(([id]) => plainName(id) === name)?.[1]
}

/**
 * The usage of a request with its cost in dollars: as the provider reports it, else reckoned from its tokens. Without a
 * known price it has none.
 */
export function withCost(usage: JsonRecord, price: ModelPrice | undefined): JsonRecord {
  const cost = reportedCost(usage) ?? (price && reckonedCost(usage, price))
  // The parts of the cost go, so that nobody adds them to the sum again.
  const { cost: _, cost_details: __, ...others } = usage
  return cost === undefined ? others : { ...others, cost }
}

/** Perplexity sends a record with its parts, DeepInfra an estimate. */
function reportedCost({ cost, estimated_cost, is_byok: isOnOwnKey, cost_details: details }: JsonRecord) {
  const reported = firstNumber(isRecord(cost) ? cost.total_cost : cost, estimated_cost)
  // OpenRouter asks its own fee alone where the user's key of another provider pays for the answer.
  const elsewhere = isOnOwnKey === false ? undefined : firstNumber(recordOf(details).upstream_inference_cost)
  return elsewhere === undefined ? reported : (reported ?? 0) + elsewhere
}

/** What the provider had read before. Each puts it in another place. */
export function cachedTokensIn(usage: JsonRecord): number {
  const details = recordOf(usage.prompt_tokens_details ?? usage.input_tokens_details)
  const { cache_read_input_tokens: read, prompt_cache_hit_tokens: hit, cached_tokens: cached } = usage
  return firstNumber(details.cached_tokens, read, hit, cached, usage.num_cached_tokens) ?? 0
}

function reckonedCost(usage: JsonRecord, { inUsd, outUsd, cachedUsd }: ModelPrice): number | undefined {
  if (!inUsd && !outUsd) return undefined
  const read = firstNumber(usage.prompt_tokens, usage.input_tokens) ?? 0
  const cached = cachedTokensIn(usage)
  // Google and xAI leave the thinking out of the answer's tokens, and have it in the total.
  const written = Math.max(
    firstNumber(usage.completion_tokens, usage.output_tokens) ?? 0,
    (firstNumber(usage.total_tokens) ?? 0) - read,
  )
  const input = (read - cached) * (inUsd ?? 0) + cached * (cachedUsd ?? inUsd ?? 0)
  return (input + written * (outUsd ?? 0)) / 1_000_000
}

const firstNumber = (...values: unknown[]) => values.find((value) => typeof value === "number")
