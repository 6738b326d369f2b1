import type { Account } from "../../common/records/account.ts"

/** The tabs that the account's team switches off. Sessions and Settings always stay. */
export function orgDisabledTabs(account: Account | null): ReadonlySet<string> {
  const disabled = account?.orgConfig?.disabledTabs ?? []
  return new Set(disabled.filter((tab) => tab !== "sessions" && tab !== "settings"))
}
