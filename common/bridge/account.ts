import type { ApiResult } from "../records/account.ts"
import { request, shapedRequest } from "./kinds.ts"

export const account = {
  isSignedIn: request<() => boolean>(),
  getRemember: request<() => boolean>(),
  setRemember: request<(remember: boolean) => void>(),
  api: shapedRequest<
    (method: string, ...args: readonly unknown[]) => ApiResult,
    [method: string, args: readonly unknown[]]
  >((method, ...args) => [method, args]),
}
