import { fittingModel } from "../../../common/models/fittingModel.ts"
import { workingModel } from "../../../common/models/ownModels.ts"
import type { ModelInfo } from "../../../common/records/models.ts"

/** An everyday model: the strongest ones cost several times as much. */
const WANTED = workingModel.slug

/** The model that a first chat on somebody's own key begins with. */
export function firstModel(models: readonly ModelInfo[]): ModelInfo | undefined {
  const thinkersFirst = models.toSorted((a, b) => Number(b.effort.length > 0) - Number(a.effort.length > 0))
  const chosen = fittingModel(WANTED, thinkersFirst.map(providersId))
  return models.find((model) => providersId(model) === chosen)
}

const providersId = ({ id, byo }: ModelInfo): string => byo?.modelId ?? id
