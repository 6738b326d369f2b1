import { type JsonRecord, listOf, recordOf, textOf } from "../../../common/json.ts"
import { contextTokensOf, PROVIDERS, type ProviderDef, type ProviderId } from "../../../common/models/providers.ts"
import type { ProviderModel } from "../../../common/records/credentials.ts"
import type { EffortLevel } from "../../../common/records/models.ts"
import type { ModelCatalog } from "../../models/catalogs/modelCatalog.ts"
import { knownEfforts, perMillion, positive, thousands } from "../../models/catalogs/modelFacts.ts"

/** One model of a provider's list: the id to send, the id without its date, and the provider's own entry. */
interface ListedModel {
  readonly id: string
  readonly base: string
  readonly row?: JsonRecord
}

/** Folds dated snapshots onto the model that a person would recognise: its undated alias, else the newest. */
export function collapseSnapshots(rows: readonly { readonly id: string; readonly row?: JsonRecord }[]): ListedModel[] {
  const chosen = new Map<string, ListedModel & { date: string }>()
  for (const { id, row } of rows) {
    const dated = /^(.+?)[-@](\d{8}|\d{4}-\d{2}-\d{2})$/s.exec(id)
    const base = dated?.[1] ?? id
    const date = dated?.[2]?.replaceAll("-", "") ?? ""
    const held = chosen.get(base)
    if (!held || (held.date && (!date || date > held.date))) chosen.set(base, { id, base, row, date })
  }
  return [...chosen.values()].map(({ date: _, ...model }) => model)
}

/** The provider speaks for its own deployment, then the public lists, then what is documented of the family. */
export function describeModel(provider: ProviderId, model: ListedModel, catalog: ModelCatalog | null): ProviderModel {
  const { id, base, row } = model
  const facts = catalog?.lookup(provider, base)
  const fallback = defaultEfforts(provider, base)
  const own = ownMetadata(row)
  const { ignoresEffort, ignoresSound }: ProviderDef = PROVIDERS[provider]
  return {
    id,
    base,
    name: prettyName(base),
    orSlug: orSlugFor(provider, base),
    effort: ignoresEffort ? [] : facts?.efforts.length ? facts.efforts : fallback,
    contextK: own.contextK ?? facts?.contextK,
    maxOutput: own.maxOutput ?? facts?.maxOutput,
    inUsd: own.inUsd ?? facts?.inUsd,
    outUsd: own.outUsd ?? facts?.outUsd,
    cachedUsd: facts?.cachedUsd,
    reasoning: facts?.reasoning ?? fallback.length > 0,
    audioIn: ignoresSound ? false : (facts?.audioIn ?? null),
    defaultEffort: facts?.defaultEffort ?? null,
    endpoints: facts?.endpoints ?? [],
  }
}

// A wrong level costs one refused request; a missing one would leave the model at its default for good.
const EFFORT_FAMILIES: { readonly [Id in ProviderId]?: readonly [family: RegExp, levels: readonly EffortLevel[]] } = {
  openai: [/^(o\d|gpt-5)/i, ["minimal", "low", "medium", "high"]],
  google: [/gemini-[23]/i, ["low", "medium", "high"]],
  xai: [/grok-[34]/i, ["low", "medium", "high"]],
  deepseek: [/reason|r1/i, ["low", "medium", "high"]],
}

function defaultEfforts(provider: ProviderId, base: string): readonly EffortLevel[] {
  const [family, levels] = EFFORT_FAMILIES[provider] ?? []
  return levels && family?.test(base) ? levels : []
}

function prettyName(base: string): string {
  const words = base
    .slice(base.lastIndexOf("/") + 1)
    .split(/[-_]/)
    .filter(Boolean)
  return words
    .map((word) => {
      if (/^(gpt|ai|api|ocr|moe|hd)$/i.test(word)) return word.toUpperCase()
      return word.charAt(0).toUpperCase() + word.slice(1)
    })
    .join(" ")
}

/** What the provider itself said about the model. */
function ownMetadata(row: JsonRecord = {}): Pick<ProviderModel, "contextK" | "maxOutput" | "inUsd" | "outUsd"> {
  const pricing = recordOf(row.pricing)
  return {
    contextK: thousands(contextTokensOf(row)),
    maxOutput: positive(row.max_completion_tokens) ?? positive(row.max_output_tokens),
    inUsd: perMillion(pricing.prompt, 3) ?? positive(row.input_price_per_million),
    outUsd: perMillion(pricing.completion, 3) ?? positive(row.output_price_per_million),
  }
}

/** OpenRouter's list describes its models itself. */
export function fromOpenRouter(row: JsonRecord): ProviderModel {
  const pricing = recordOf(row.pricing)
  const id = textOf(row.id)
  const supported = listOf(row.supported_efforts).map(String)
  const parameters = listOf(row.supported_parameters)
  const modalities = recordOf(row.architecture).input_modalities
  const reasons = parameters.includes("reasoning") || parameters.includes("reasoning_effort")
  return {
    id,
    name: (textOf(row.name) || id).replace(/^[^:]+:\s+/, ""),
    contextK: thousands(row.context_length) ?? 0,
    inUsd: perMillion(pricing.prompt, 3) ?? 0,
    outUsd: perMillion(pricing.completion, 3) ?? 0,
    effort: supported.length > 0 ? knownEfforts(supported) : reasons ? ["low", "medium", "high"] : [],
    audioIn: Array.isArray(modalities) ? modalities.includes("audio") : null,
  }
}

/** "" for a host of many vendors' models, where a guess would attach the wrong price. */
function orSlugFor(provider: ProviderId, base: string): string {
  const { vendor } = PROVIDERS[provider]
  if (!vendor) return ""
  let name = base.toLowerCase()
  if (provider === "anthropic") name = name.replace(/(\d+)-(\d+)(?=-|$)/g, "$1.$2").replace(/-latest$/, "")
  if (provider === "google") name = name.replace(/-(preview|exp)(-\d+)*$/, "")
  return `${vendor}/${name}`
}
