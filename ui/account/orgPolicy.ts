import { isBrowserBuild } from "../../common/features.ts"
import type { Account } from "../../common/records/account.ts"

/** The tabs that the account's team switches off. Sessions and Settings always stay. */
export function orgDisabledTabs(account: Account | null): ReadonlySet<string> {
  const disabled = account?.orgConfig?.disabledTabs ?? []
  return new Set(disabled.filter((tab) => tab !== "sessions" && tab !== "settings"))
}

/** Teams write the ids of their allowlist with or without the provider; an empty list allows every model. */
export function isModelAllowedByOrg(account: Account | null, modelId: string | undefined): boolean {
  return isOnAllowlist(modelId ?? "", account?.orgConfig?.modelAllowlist ?? [])
}

export function isOnAllowlist(modelId: string, allowlist: readonly string[]): boolean {
  const lastPart = (name: string) => name.trim().toLowerCase().split("/").at(-1)
  return (
    allowlist.length === 0 || (lastPart(modelId) !== "" && allowlist.some((id) => lastPart(id) === lastPart(modelId)))
  )
}

/** Whether a turn has files to work on. That depends on the edition alone, never on the account. */
export const fileToolsAvailable = (): boolean => !isBrowserBuild
