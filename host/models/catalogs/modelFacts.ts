import { isRecord, type JsonRecord, listOf, textOf } from "../../../common/json.ts"
import { EFFORT_VALUES, type EffortLevel } from "../../../common/records/models.ts"

/** What is known of one model at one provider. */
export interface ModelFacts {
  readonly contextK?: number
  readonly maxOutput?: number
  /** US dollars for a million tokens. */
  readonly inUsd?: number
  readonly outUsd?: number
  /** For what the provider had read before. */
  readonly cachedUsd?: number
  readonly reasoning: boolean
  readonly tools: boolean
  /** Paths that the model answers on; empty when nobody says. */
  readonly endpoints: readonly string[]
  /** Null when nobody says. */
  readonly audioIn: boolean | null
  readonly defaultEffort: string | null
  readonly efforts: readonly EffortLevel[]
}

/** The known levels among these, always in the same order. */
export const knownEfforts = (levels: Iterable<string>): readonly EffortLevel[] => {
  const named = new Set(levels)
  return EFFORT_VALUES.filter((level) => named.has(level))
}

export const lowerTexts = (value: unknown): string[] =>
  listOf(value).flatMap((entry) => (typeof entry === "string" ? entry.toLowerCase() : []))

export const thousands = (tokens: unknown): number | undefined => {
  const count = positive(tokens)
  return count && Math.round(count / 1000)
}

/** A price for one token, as number or text, for a million of them. */
export const perMillion = (price: unknown, decimals: number): number | undefined => {
  const single = positive(price)
  return single && Number((single * 1_000_000).toFixed(decimals))
}

export const positive = (value: unknown): number | undefined => {
  const number = typeof value === "number" || typeof value === "string" ? Number(value) : 0
  return Number.isFinite(number) && number > 0 ? number : undefined
}

/** Reads the price list: chat models only, under their keys in lower case. */
export function readPriceList(list: unknown): Map<string, ModelFacts> {
  const facts = new Map<string, ModelFacts>()
  for (const [key, entry] of Object.entries(isRecord(list) ? list : {})) {
    if (isRecord(entry) && (entry.mode === "chat" || entry.mode === "responses")) {
      facts.set(key.toLowerCase(), factsOf(entry))
    }
  }
  return facts
}

function factsOf(entry: JsonRecord): ModelFacts {
  return {
    contextK: thousands(entry.max_input_tokens) ?? thousands(entry.max_tokens),
    maxOutput: positive(entry.max_output_tokens),
    inUsd: perMillion(entry.input_cost_per_token, 3),
    outUsd: perMillion(entry.output_cost_per_token, 3),
    cachedUsd: perMillion(entry.cache_read_input_token_cost, 3),
    reasoning: entry.supports_reasoning === true,
    tools: entry.supports_function_calling !== false,
    endpoints: listOf(entry.supported_endpoints).map(String),
    audioIn: Array.isArray(entry.supported_modalities)
      ? lowerTexts(entry.supported_modalities).includes("audio")
      : null,
    defaultEffort: textOf(entry.default_reasoning_effort) || null,
    efforts: effortsOf(entry),
  }
}

// A reasoning model that says nothing offers what every provider implements.
function effortsOf(entry: JsonRecord): readonly EffortLevel[] {
  if (entry.supports_reasoning !== true) return []
  const listed = lowerTexts(entry.reasoning_effort_levels)
  if (listed.length > 0) return knownEfforts(listed)
  return EFFORT_VALUES.filter((level) => {
    const flag = entry[`supports_${level}_reasoning_effort`]
    return typeof flag === "boolean" ? flag : level === "low" || level === "medium" || level === "high"
  })
}
