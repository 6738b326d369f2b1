import { isRecord, recordOf } from "../../../common/json.ts"
import { cachedTokensIn } from "../../../common/models/cost.ts"
import type { ModelUsage } from "../../../common/records/models.ts"

/** Reads the usage that a provider reported, whichever protocol it speaks. */
export function toModelUsage(
  raw: unknown,
  timing: { readonly genMs?: number | undefined; readonly ttftMs?: number | undefined },
): ModelUsage | null {
  if (!isRecord(raw)) return null
  const details = recordOf(raw.prompt_tokens_details ?? raw.input_tokens_details)
  return {
    inputTokens: numberOf(raw.prompt_tokens ?? raw.input_tokens),
    outputTokens: numberOf(raw.completion_tokens ?? raw.output_tokens),
    cacheReadTokens: cachedTokensIn(raw),
    cacheCreateTokens: numberOf(raw.cache_creation_input_tokens ?? details.cache_creation_tokens),
    costUsd: numberOf(raw.cost),
    ...(raw.cost === undefined && { isCostUnknown: true }),
    ...(timing.genMs && { genMs: timing.genMs }),
    ...(timing.ttftMs !== undefined && { ttftMs: timing.ttftMs }),
  }
}

const numberOf = (value: unknown) => (value === null ? 0 : Number(value) || 0)
