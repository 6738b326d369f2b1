import type { OpenRouterModel } from "../records/models.ts"
import type { CliModelOption } from "../records/terminals.ts"
import { request } from "./kinds.ts"

export const modelCatalogs = {
  cliModels: request<() => Readonly<Record<string, readonly CliModelOption[]>>>(),
  orModels: request<() => readonly OpenRouterModel[] | null>(),
}
