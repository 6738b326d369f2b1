import type { ApiResult } from "../records/account.ts"
import { request, shapedRequest } from "./kinds.ts"

export type AccountPage = "passwordReset" | "terms" | "privacy"

export const account = {
  isSignedIn: request<() => boolean>(),
  getRemember: request<() => boolean>(),
  setRemember: request<(remember: boolean) => void>(),
  /** In the system's browser. */
  openAccountPage: request<(page: AccountPage) => boolean>(),
  api: shapedRequest<
    (method: string, ...args: readonly unknown[]) => ApiResult,
    [method: string, args: readonly unknown[]]
  >((method, ...args) => [method, args]),
}
