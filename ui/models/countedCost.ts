import { workingModel } from "../../common/models/ownModels.ts"
import { isProvider, PROVIDERS, type ProviderDef } from "../../common/models/providers.ts"
import type { ModelLists } from "./modelRows.ts"
import { answeringModel } from "./standIns.ts"

export interface ModelChoice {
  readonly engine?: string
  readonly model?: string
}

/** Whether it is known what such a choice costs, so that a spending limit can hold. */
export function isCostCounted({ engine = "pmr", model = "auto" }: ModelChoice, lists: ModelLists): boolean {
  if (engine !== "pmr") return engine === "claude"
  // Auto chooses among the models of the same provider.
  const row = answeringModel(model === "auto" ? workingModel.id : model, lists)
  // A router tells it with every answer.
  if (!row?.byo && !lists.standIns) return true
  const provider: ProviderDef | undefined = isProvider(row?.byo?.provider) ? PROVIDERS[row.byo.provider] : undefined
  return Boolean(provider?.reportsCost || row?.inUsd || row?.outUsd)
}
