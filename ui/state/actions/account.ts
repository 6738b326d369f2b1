import type { HostResult } from "../../../common/records/account.ts"
import type { Slice } from "../slice.ts"

/** The sign-ins answer whether the user is signed in; the reason why not stands in `auth`. */
export interface AccountActions {
  signIn: (email: string, password: string, mode?: "signin" | "signup", keepSignedIn?: boolean) => Promise<boolean>
  verifyMfa: (code: string) => Promise<boolean>
  cancelMfa: () => void
  signInWithSso: (email: string) => Promise<boolean>
  signInWithGoogle: (keepSignedIn?: boolean) => Promise<boolean>
  signOut: () => Promise<void>
  refreshAccount: () => Promise<void>
  saveCustomInstructions: (instructions: string) => Promise<HostResult>
  loadFriends: () => Promise<void>
}

export const accountActions: Slice<AccountActions> = () => ({}) as AccountActions
