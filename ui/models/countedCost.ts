import { workingModel } from "../../common/models/ownModels.ts"
import { isProvider, PROVIDERS } from "../../common/models/providers.ts"
import type { ModelLists } from "./modelRows.ts"
import { answeringModel, providerNamed } from "./standIns.ts"

export interface ModelChoice {
  readonly engine?: string
  readonly model?: string
}

/**
 * Whether it is known what such a choice costs, so that a spending limit can hold. Undefined at an address that is no
 * known provider's: its answers may tell.
 */
export function isCostCounted({ engine = "pmr", model = "auto" }: ModelChoice, lists: ModelLists): boolean | undefined {
  if (engine !== "pmr") return engine === "claude"
  // Auto chooses among the models of the same provider.
  const row = answeringModel(model === "auto" ? workingModel.id : model, lists)
  // A router tells it with every answer.
  if (!row?.byo && !lists.standIns) return true
  if (row?.inUsd || row?.outUsd) return true
  const provider = isProvider(row?.byo?.provider)
    ? PROVIDERS[row.byo.provider]
    : providerNamed(lists.standIns?.provider)
  return provider && Boolean(provider.reportsCost)
}
