import type { Account } from "../../common/records/account.ts"
import type { StandIns } from "../../common/records/localServer.ts"
import type { ModelInfo } from "../../common/records/models.ts"
import { searchForm } from "../../common/searchFor.ts"
import { isAutoModel } from "./autoRouter.ts"
import { liveRowOf, type ModelLists, modelSlugKey } from "./modelRows.ts"
import { isModelAllowedByOrg } from "./orgPolicy.ts"
import { standInRow } from "./standIns.ts"

export interface ModelGroup {
  /** Absent for the models that stand first. */
  readonly label?: string
  readonly models: readonly ModelInfo[]
}

/** What the model picker lists: the featured models, those on the user's own keys, and for a search all the others. */
export function modelGroups(query: string, lists: ModelLists, account: Account | null): readonly ModelGroup[] {
  const words = query.toLowerCase().split(/\s+/).filter(Boolean)
  const offered = (model: ModelInfo) => !model.retired && isAllowed(model, account) && matches(model, words)
  // Enter picks the first one, which must not merely be compared with the wanted one in its description.
  const isNamed = ({ name }: ModelInfo) => words.every((word) => name.toLowerCase().includes(word))
  const ownKeyLabels = new Set(lists.byoModels.flatMap(({ byo }) => byo?.groupLabel ?? []))
  // A key that is no router's runs neither the featured models nor the others.
  const { standIns } = lists
  const featured = new Set(lists.models.map(modelSlugKey))
  const groups: readonly ModelGroup[] = [
    {
      models: standIns
        ? [...lists.models.filter(({ id }) => isAutoModel(id)), ...standInRows(standIns, lists)]
        : lists.models,
    },
    ...[...ownKeyLabels].map((label) => ({
      label: `My models · ${label}`,
      models: lists.byoModels.filter(({ byo }) => byo?.groupLabel === label),
    })),
    {
      label: "All models",
      models:
        words.length > 0 && !standIns ? lists.orAllModels.filter((model) => !featured.has(modelSlugKey(model))) : [],
    },
  ]
  const found = groups
    .map((group) => ({ ...group, models: group.models.filter(offered) }))
    .map((group) => ({ ...group, models: group.models.toSorted((a, b) => Number(isNamed(b)) - Number(isNamed(a))) }))
  return withExactFirst(found, query).filter(({ models }) => models.length > 0)
}

/** The same rows one after the other, as the agents' tools list them. */
export const menuModels = (
  lists: ModelLists & { readonly account: Account | null },
  query = "",
): readonly ModelInfo[] => modelGroups(query, lists, lists.account).flatMap(({ models }) => models)

/** The model that is called just as was typed stands above all others, whichever list it is from. */
function withExactFirst(groups: readonly ModelGroup[], query: string): readonly ModelGroup[] {
  const wanted = searchForm(query.trim())
  const isExact = ({ name, orSlug = "", unavailable }: ModelInfo) =>
    !unavailable && [name, orSlug, orSlug.split("/").at(-1)!].some((known) => searchForm(known) === wanted)
  const from = wanted ? groups.find(({ models }) => models.some(isExact)) : undefined
  const exact = from?.models.find(isExact)
  if (!from || !exact) return groups
  // Away from its heading it has to say itself whose key pays for it.
  const shown = exact.byo && from.label ? { ...exact, description: from.label } : exact
  return groups.map((group, index) => {
    const others = group.models.filter((one) => one !== exact)
    return { ...group, models: index === 0 ? [shown, ...others] : others }
  })
}

/** Those of a saved key stand under "My models". */
function standInRows(standIns: StandIns, lists: ModelLists): readonly ModelInfo[] {
  if (lists.byoModels.some(({ byo }) => byo?.group === standIns.group)) return []
  return standIns.models.map((model) => standInRow(model, standIns, lists))
}

/** Whether a model is known to take sound. */
export function isListening(model: ModelInfo, orAllModels: readonly ModelInfo[]): boolean {
  return model.audioIn === true || liveRowOf(model, orAllModels)?.audioIn === true
}

/** Featured models go by short ids, the lists of teams by slugs. */
function isAllowed({ id, orSlug, byo }: ModelInfo, account: Account | null): boolean {
  if (isAutoModel(id)) return true
  if (byo) return isModelAllowedByOrg(account, byo.modelId)
  return isModelAllowedByOrg(account, id) || isModelAllowedByOrg(account, orSlug)
}

function matches(model: ModelInfo, words: readonly string[]): boolean {
  const { id, orSlug, name, provider, description, badge } = model
  const text = [id, orSlug, name, provider, description, badge].join(" ").toLowerCase()
  return words.every((word) => text.includes(word))
}
