import type { ModelInfo } from "../../../common/records/models.ts"
import { featuredModels } from "../../models/featuredModels.ts"

/** Everyday models come before the strongest ones, which cost several times as much. */
const preferred = [2, 3, 1].flatMap((tier) => featuredModels.filter((model) => model.tier === tier && model.orSlug))

/** The model that a first chat on somebody's own key begins with. */
export function firstModel(models: readonly ModelInfo[]): ModelInfo | undefined {
  const byName = new Map(models.map((model) => [plainName(model.byo?.modelId ?? model.id), model]))
  for (const { orSlug = "" } of preferred) {
    const model = byName.get(plainName(orSlug))
    if (model) return model
  }
  return models.find(({ effort }) => effort.length > 0) ?? models[0]
}

/** Providers write the same model with or without a vendor, dots and the day of its release. */
const plainName = (id: string): string =>
  id
    .slice(id.lastIndexOf("/") + 1)
    .toLowerCase()
    .replaceAll(".", "-")
    .replace(/-(\d{8}|\d{4}-\d{2}-\d{2})$/, "")
