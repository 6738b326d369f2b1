import type { Chat } from "../../../common/records/chat.ts"
import type { EffortLevel, ModelInfo } from "../../../common/records/models.ts"
import { failoverModelsFor } from "../../models/failover.ts"
import { hostedCatalog } from "../../models/hostedCatalog.ts"
import {
  acceptsAudio,
  effortsForModel,
  findModel,
  fusionPluginsFor,
  hasThinkingSwitch,
  isFusionModel,
  type ModelLists,
} from "../../models/modelRows.ts"
import { answeringModel, standInFor } from "../../models/standIns.ts"
import type { WorkspaceState } from "../../state/workspaceState.ts"

const DEFAULT_CONTEXT_WINDOW = 200_000

/** The model of one turn, with all that a request needs to know of it. */
export interface TurnModel {
  readonly id: string
  readonly slug: string
  /** Absent for a model that is in no list. */
  readonly row: ModelInfo | undefined
  /** `row` and `slug` are those of another model than `id`, which the model key does not run. */
  readonly isStandIn: boolean
  readonly contextWindow: number
  readonly hearing: boolean
  /** The user's own trained model, which gets a prompt and a request of its own. */
  readonly isPersonal: boolean
  readonly effort: EffortLevel | undefined
  readonly provider: Record<string, unknown> | undefined
  readonly serviceTier: string | undefined
  readonly plugins: readonly Record<string, unknown>[] | undefined
  readonly fallbackModels: readonly string[] | undefined
}

export function resolveTurnModel(
  id: string,
  wantedEffort: EffortLevel | undefined,
  chat: Pick<Chat, "fastMode" | "fusionPlugins">,
  { settings, ...lists }: ModelLists & Pick<WorkspaceState, "settings">,
): TurnModel {
  const standIn = standInFor(id, lists)
  const row = standIn ?? findModel(id, lists)
  const slug = row?.orSlug ?? (/^vrel-\d/.test(id) ? `pelmora/${id}` : id)
  const isPersonal = row?.isVrel === true || slug.startsWith("pelmora/vrel")
  const isFusion = isFusionModel(slug)
  const effort = offeredEffort(wantedEffort, row, lists.orAllModels)
  const fast = chat.fastMode === true
  return {
    id,
    slug,
    row,
    isStandIn: standIn !== undefined,
    contextWindow: contextWindowOf(row),
    hearing: acceptsAudio(row, lists.orAllModels),
    isPersonal,
    effort: isFusion ? undefined : effort,
    provider: fast && /opus/i.test(`${id} ${slug}`) ? { sort: "throughput" } : undefined,
    serviceTier: fast && row?.byo?.ultrafast ? "ultrafast" : undefined,
    plugins: isFusion ? (chat.fusionPlugins ?? fusionPluginsFor(effort)) : undefined,
    fallbackModels:
      settings.modelFailover && !isPersonal && !isFusion && !lists.standIns ? failoverModelsFor(slug) : undefined,
  }
}

/** A row by what a request calls the model. */
export function rowBySlug(slug: string, { models, orAllModels }: ModelLists): ModelInfo | undefined {
  return [...models, ...orAllModels, ...hostedCatalog].find((row) => row.orSlug === slug || row.id === slug)
}

/** How many tokens the model of a request holds. */
export const contextWindowFor = (slug: string, lists: ModelLists): number =>
  contextWindowOf(answeringModel(slug, lists) ?? rowBySlug(slug, lists))

function contextWindowOf(row: ModelInfo | undefined): number {
  return row?.contextK && row.contextK > 0 ? row.contextK * 1000 : DEFAULT_CONTEXT_WINDOW
}

/** Models with a mere thinking switch know no levels; for them "none" is the switch turned off. */
export function offeredEffort(
  effort: EffortLevel | undefined,
  row: ModelInfo | undefined,
  orAllModels: readonly ModelInfo[],
): EffortLevel | undefined {
  if (!effort || !row) return undefined
  if (effort === "none" && hasThinkingSwitch(row, orAllModels)) return effort
  return effortsForModel(row, orAllModels).includes(effort) ? effort : undefined
}
