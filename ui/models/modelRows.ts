import type { StandIns } from "../../common/records/localServer.ts"
import { EFFORT_VALUES, type EffortLevel, type ModelInfo } from "../../common/records/models.ts"
import { hostedCatalog } from "./hostedCatalog.ts"

/** The levels that occur in a list of any origin, in the one order in which they are shown. */
export function orderEffortLevels(levels: unknown): readonly EffortLevel[] {
  return Array.isArray(levels) ? EFFORT_VALUES.filter((level) => levels.includes(level)) : []
}

/** Only a model that is known to take no sound refuses it: by its row, or by the live list where the row says nothing. */
export function acceptsAudio(model: ModelInfo | undefined | null, live: readonly ModelInfo[] = []): boolean {
  return !model || (model.audioIn ?? liveRowOf(model, live)?.audioIn) !== false
}

export interface ModelLists {
  readonly models: readonly ModelInfo[]
  readonly byoModels: readonly ModelInfo[]
  readonly orAllModels: readonly ModelInfo[]
  readonly standIns?: StandIns | null
}

/** A row by its id: on the user's own keys, in the picker's list, in the live one, then in the hosted catalogue. */
export function findModel(id: string, { byoModels, models, orAllModels }: ModelLists): ModelInfo | undefined {
  const named = (model: ModelInfo) => model.id === id
  return byoModels.find(named) ?? models.find(named) ?? orAllModels.find(named) ?? hostedCatalog.find(named)
}

/** What requests call the model that somebody named by its id or by that very name. */
export function slugNamed(name: string, ...lists: readonly (readonly ModelInfo[])[]): string | undefined {
  // "auto" is a choice of the user's, not a model.
  const named = ({ id, orSlug }: ModelInfo) => id !== "auto" && (id === name || orSlug === name)
  const row = [...lists, hostedCatalog].flat().find(named)
  return row && (row.orSlug ?? row.id)
}

export function tierForOutputPrice(outUsd: number | undefined | null): ModelInfo["tier"] {
  if (outUsd === undefined || outUsd === null || outUsd <= 2) return 1
  return outUsd <= 15 ? 2 : 3
}

export function tierForPrice(price: unknown): ModelInfo["tier"] {
  return tierForOutputPrice(typeof price === "number" ? price : undefined)
}

/** What the row is called in the live list. */
export function modelSlugKey(model: ModelInfo): string {
  return (model.orSlug ?? model.id).toLowerCase()
}

// ---- several models behind one ----

const FUSION_MODEL_ID = "openrouter/fusion"

const fusionPresets: Partial<Record<EffortLevel, string>> = {
  low: "general-budget",
  medium: "general-fast",
  high: "general-high",
}

export function isFusionModel(model: string | ModelInfo | undefined | null): boolean {
  const slug = typeof model === "object" && model ? (model.orSlug ?? model.id) : model
  return slug === FUSION_MODEL_ID
}

/** Fusion takes its effort as the choice of a panel, sent as a request plugin. */
export function fusionPluginsFor(
  effort: EffortLevel | undefined | null,
): readonly { readonly id: "fusion"; readonly preset: string }[] | undefined {
  const preset = effort ? fusionPresets[effort] : undefined
  return preset ? [{ id: "fusion", preset }] : undefined
}

/** The levels that a model offers. The live list wins over the model's own row whenever it knows the model. */
export function effortsForModel(
  model: ModelInfo | undefined | null,
  live: readonly ModelInfo[],
): readonly EffortLevel[] {
  if (!model) return []
  if (isFusionModel(model)) return ["low", "medium", "high"]
  return (liveRowOf(model, live) ?? model).effort ?? []
}

/** Whether the model thinks or does not, without any levels. Effort "none" turns it off. */
export function hasThinkingSwitch(model: ModelInfo | undefined | null, live: readonly ModelInfo[]): boolean {
  return Boolean(model && (liveRowOf(model, live) ?? model).reasoningToggle)
}

export function liveRowOf(model: ModelInfo, live: readonly ModelInfo[]): ModelInfo | undefined {
  const key = modelSlugKey(model)
  return live.find((row) => modelSlugKey(row) === key)
}

export function isUltrafastByoModel(provider: string, model: string): boolean {
  return provider === "openai" && model.toLowerCase().startsWith("gpt-5.6-sol")
}

// ---- the live list ----

/** The host's list of routed models as rows. Entries without an id are left out. */
export function normalizeOpenRouterModels(list: unknown): readonly ModelInfo[] {
  return Array.isArray(list) ? list.flatMap(liveRow) : []
}

function liveRow(entry: unknown): readonly ModelInfo[] {
  if (typeof entry !== "object" || entry === null) return []
  const { id, provider, name, contextK, inUsd, outUsd, efforts, reasoningToggle, audioIn } = entry as Record<
    string,
    unknown
  >
  if (typeof id !== "string" || !id) return []
  const effort = orderEffortLevels(efforts)
  return [
    {
      id,
      provider: textOr(provider, "Other"),
      name: textOr(name, id),
      orSlug: id,
      ...number("contextK", contextK),
      tier: tierForPrice(outUsd),
      ...number("inUsd", inUsd),
      ...number("outUsd", outUsd),
      effort,
      ...(effort.length === 0 && reasoningToggle ? { reasoningToggle: true as const } : {}),
      ...(typeof audioIn === "boolean" ? { audioIn } : {}),
    },
  ]
}

function textOr(value: unknown, fallback: string): string {
  return typeof value === "string" && value ? value : fallback
}

function number<Key extends string>(key: Key, value: unknown): { readonly [K in Key]?: number } {
  return typeof value === "number" ? ({ [key]: value } as { readonly [K in Key]?: number }) : {}
}
