import { isBrowserBuild } from "../../common/features.ts"
import type { Account } from "../../common/records/account.ts"
import { isOnAllowlist } from "./allowlist.ts"

/** The tabs that the account's team switches off. Sessions and Settings always stay. */
export function orgDisabledTabs(account: Account | null): ReadonlySet<string> {
  const disabled = account?.orgConfig?.disabledTabs ?? []
  return new Set(disabled.filter((tab) => tab !== "sessions" && tab !== "settings"))
}

export function isModelAllowedByOrg(account: Account | null, modelId: string | undefined): boolean {
  return isOnAllowlist(modelId ?? "", account?.orgConfig?.modelAllowlist ?? [])
}

/** Whether a turn has files to work on. That depends on the edition alone, never on the account. */
export const fileToolsAvailable = (): boolean => !isBrowserBuild
