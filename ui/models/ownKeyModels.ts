import { byoModelId } from "../../common/models/byoModelId.ts"
import type { ProviderGroupEntry, ProviderModel } from "../../common/records/credentials.ts"
import type { ModelInfo } from "../../common/records/models.ts"
import { getBridge } from "../bridge.ts"
import { isUltrafastByoModel, tierForPrice } from "./modelRows.ts"

/** The models reachable on the user's own keys, in the order of the key sets. */
export async function ownKeyModels(groups: readonly ProviderGroupEntry[]): Promise<readonly ModelInfo[]> {
  const lists = groups.map(async (group) => {
    // A provider that does not answer costs its own rows alone.
    const listed = await getBridge()
      ?.envKeys?.providerModels?.(group.id)
      .catch(() => undefined)
    return listed?.ok ? listed.models.filter(({ id }) => id).map((model) => ownKeyRow(group, model)) : []
  })
  return (await Promise.all(lists)).flat()
}

function ownKeyRow({ id: group, label, provider }: ProviderGroupEntry, model: ProviderModel): ModelInfo {
  const id = byoModelId(group, model.id)
  return {
    id,
    provider: label,
    name: model.name || model.id,
    orSlug: id,
    contextK: model.contextK ?? 0,
    tier: tierForPrice(model.outUsd),
    inUsd: model.inUsd ?? 0,
    outUsd: model.outUsd ?? 0,
    effort: model.effort ?? [],
    ...(typeof model.audioIn === "boolean" ? { audioIn: model.audioIn } : {}),
    byo: {
      group,
      groupLabel: label,
      provider,
      modelId: model.id,
      reasoning: model.reasoning !== false,
      ...(isUltrafastByoModel(provider, model.id) ? { ultrafast: true } : {}),
    },
  }
}
