import type { Account } from "../../../common/records/account.ts"
import type { SessionUser } from "./coEditSession.ts"

/** As whom the account appears in a document. */
export function sessionUser(account: Account | null): SessionUser {
  const email = account?.email || "me"
  return {
    email,
    name: account?.displayName || email.split("@")[0] || "me",
    avatarUrl: account?.avatarUrl ?? null,
    userId: account?.id ?? null,
  }
}
