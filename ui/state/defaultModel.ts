import { featuredModels } from "../models/featuredModels.ts"

/** The model of new chats, and of chats whose own model is no longer offered. */
export const DEFAULT_MODEL_ID = (featuredModels.find((model) => !model.unavailable) ?? featuredModels[0]!).id

/** Only featured rows are ever marked: every other model still resolves by its routing slug. */
export function isUnavailableModel(modelId: string): boolean {
  return featuredModels.some((model) => model.id === modelId && model.unavailable)
}

export function offeredModel(modelId: string): string {
  return modelId && !isUnavailableModel(modelId) ? modelId : DEFAULT_MODEL_ID
}
