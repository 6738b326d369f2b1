import { byoModelId, parseByoModelId } from "../../common/models/byoModelId.ts"
import { fittingModel, plainName } from "../../common/models/fittingModel.ts"
import { PROVIDERS, type ProviderDef } from "../../common/models/providers.ts"
import type { StandInModel, StandIns } from "../../common/records/localServer.ts"
import type { ModelInfo } from "../../common/records/models.ts"
import { hostedCatalog } from "./hostedCatalog.ts"
import { findModel, type ModelLists } from "./modelRows.ts"

/** For an unknown model at an address that does not say. It may be small, but prompt and tools alone take up to 30. */
const UNKNOWN_CONTEXT_K = 64

/** The row of the model that really answers when this one is chosen. */
export function answeringModel(id: string, lists: ModelLists): ModelInfo | undefined {
  return standInFor(id, lists) ?? findModel(id, lists)
}

/**
 * The model that the server would put in this one's place, by the server's own rule. Undefined when the model answers
 * itself. Known beforehand, it gives a turn its name, its context size and its levels.
 */
export function standInFor(id: string, lists: ModelLists): ModelInfo | undefined {
  const { standIns } = lists
  if (!standIns || id === "auto" || parseByoModelId(id)) return undefined
  const offered = standIns.models.map((model) => model.id)
  const chosen = fittingModel(findModel(id, lists)?.orSlug ?? id, offered)
  const model = standIns.models.find((model) => model.id === chosen)
  return model && standInRow(model, standIns, lists)
}

/** Whether a row of the user's own keys is the chosen model, under the name that the key's provider gives it. */
export const isSameModel = (id: string, row: ModelInfo, lists: ModelLists): boolean =>
  plainName(row.byo?.modelId ?? row.id) === plainName(findModel(id, lists)?.orSlug ?? id)

/** The others, when the key's plan does not have this one. */
export const withoutStandIn = (id: string, standIns: StandIns | null): StandIns | null =>
  standIns && {
    ...standIns,
    models: standIns.models.filter((model) => byoModelId(standIns.group ?? "", model.id) !== id),
  }

/** What a request to the server calls the model that answers in this one's place. */
export function servedSlug(slug: string, lists: ModelLists): string {
  const row = standInFor(slug, lists)
  return row ? (row.byo?.modelId ?? row.id) : slug
}

export function standInRow(
  { id, contextTokens }: StandInModel,
  { provider, group }: StandIns,
  { byoModels, models, orAllModels }: ModelLists,
): ModelInfo {
  const own = group === undefined ? undefined : byoModels.find((row) => row.id === byoModelId(group, id))
  if (own) return own
  const name = plainName(id)
  const known = [...models, ...orAllModels, ...hostedCatalog].find((row) => plainName(row.orSlug ?? row.id) === name)
  // At an address of one's own a model has the room that it was started with, whatever others give it.
  const contextK = contextTokens ? contextTokens / 1000 : provider ? (known?.contextK ?? 0) : UNKNOWN_CONTEXT_K
  const address = providerNamed(provider)
  const effort = address?.ignoresEffort ? [] : (known?.effort ?? [])
  const row = { id, orSlug: id, provider, name: known?.name ?? id, contextK, tier: 2, effort } as const
  return address?.ignoresSound ? { ...row, audioIn: false } : row
}

export const providerNamed = (name: string | undefined): ProviderDef | undefined =>
  Object.values(PROVIDERS).find(({ label }) => label === name)
