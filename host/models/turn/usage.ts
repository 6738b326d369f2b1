import { type JsonRecord, recordOf } from "../../../common/json.ts"
import { cachedTokensIn } from "../../../common/models/cost.ts"
import type { RawUsage } from "../../../common/records/models.ts"

/** Adds up what two attempts of one turn spent. A single one passes with all the fields its endpoint sent. */
export function mergeUsage(a: RawUsage | null, b: RawUsage | null): RawUsage | null {
  if (!a || !b) return a ?? b
  const sum = (read: (usage: JsonRecord) => readonly unknown[]) => firstNumber(read(a)) + firstNumber(read(b))
  const details = (usage: JsonRecord) => recordOf(usage.prompt_tokens_details)
  return {
    prompt_tokens: sum((usage) => [usage.prompt_tokens, usage.input_tokens]),
    completion_tokens: sum((usage) => [usage.completion_tokens, usage.output_tokens]),
    ...((a.cost !== undefined || b.cost !== undefined) && { cost: sum((usage) => [usage.cost]) }),
    prompt_tokens_details: {
      cached_tokens: cachedTokensIn(a) + cachedTokensIn(b),
    },
    cache_creation_input_tokens: sum((usage) => [
      usage.cache_creation_input_tokens,
      details(usage).cache_creation_tokens,
    ]),
  }
}

const firstNumber = (values: readonly unknown[]) => values.find((value) => typeof value === "number") ?? 0
