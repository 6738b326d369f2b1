import type { Account } from "../../common/records/account.ts"
import { startEventTracking } from "../account/usageEvents.ts"
import { setRequestOrgId } from "../models/requestOrg.ts"
import type { GetState, SetState } from "./slice.ts"

/** What follows a successful sign-in, and a start with a sign-in that the server still accepts. */
export function enterAccount(set: SetState, get: GetState, account: Account): void {
  set({ account, auth: { status: "signedIn", error: null, busy: false } })
  void get().syncSharedChats()
  void get().saveLayout()
  void get().loadOrgs()
  void get().loadFriends()
  void get().refreshVrel()
  startEventTracking()
}

/** The workspace stays as it is. */
export function leaveAccount(set: SetState): void {
  set({ account: null, auth: { status: "signedOut", error: null, busy: false }, introStage: "flow" })
  // A list that cannot be loaded stays as it was, and the next account is not to see this one's teams.
  set({ orgs: [], orgsProblem: "" })
  setRequestOrgId(null)
}
