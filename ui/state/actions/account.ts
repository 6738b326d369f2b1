import type { AuthState, HostResult } from "../../../common/records/account.ts"
import { hasServerApi, isDemoMode } from "../../account/callServer.ts"
import { listFriends } from "../../account/friends.ts"
import { isMfaChallenge, mapAccountProfile } from "../../account/profile.ts"
import { stopEventTracking } from "../../account/usageEvents.ts"
import { getBridge, hasAppBridge } from "../../bridge.ts"
import { answered, quietly, wait } from "../quietly.ts"
import { enterAccount, leaveAccount } from "../session.ts"
import type { Slice } from "../slice.ts"
import { resetChatSyncState } from "../sync/triggers.ts"

/** The sign-ins answer whether the user is signed in; the reason why not stands in `auth`. */
export interface AccountActions {
  signIn: (email: string, password: string, mode?: "signin" | "signup", keepSignedIn?: boolean) => Promise<boolean>
  verifyMfa: (code: string) => Promise<boolean>
  cancelMfa: () => void
  signInWithSso: (email: string, keepSignedIn?: boolean) => Promise<boolean>
  signInWithGoogle: (keepSignedIn?: boolean) => Promise<boolean>
  signOut: () => Promise<void>
  refreshAccount: () => Promise<void>
  saveCustomInstructions: (instructions: string) => Promise<HostResult>
  loadFriends: () => Promise<void>
}

const LAST_SYNC_PATIENCE_MS = 2_000

export const accountActions: Slice<AccountActions> = (set, get) => {
  const changeAuth = (changes: Partial<AuthState>) => set(({ auth }) => ({ auth: { ...auth, ...changes } }))

  /** One way of signing in: asks the server, and either signs in, waits for a second step, or says why not. */
  const attemptSignIn = async (method: string, args: readonly unknown[], failure: string) => {
    const { api } = getBridge() ?? {}
    if (!hasAppBridge() || !api) {
      changeAuth({ error: "Sign-in requires the desktop app." })
      return false
    }
    changeAuth({ busy: true, error: null })
    const answer = await answered(api(method, ...args))
    if (!answer?.ok) {
      changeAuth({ busy: false, error: answer?.error || failure })
      return false
    }
    if (isMfaChallenge(answer.data)) {
      changeAuth({ busy: false, error: null, mfaToken: answer.data.mfaToken })
      return false
    }
    enterAccount(set, get, mapAccountProfile(answer.data))
    return true
  }

  const keep = (keepSignedIn: boolean) => {
    if (hasAppBridge()) set(({ settings }) => ({ settings: { ...settings, keepSignedIn } }))
  }

  const replaceAccount = async (profile: unknown) => {
    const account = mapAccountProfile(profile)
    if (JSON.stringify(account) === JSON.stringify(get().account)) return
    set({ account })
    await get().saveLayout()
  }

  return {
    signIn(email, password, mode, keepSignedIn = true) {
      keep(keepSignedIn)
      const method = mode === "signup" ? "signup" : "login"
      return attemptSignIn(method, [email, password, keepSignedIn], "Sign-in failed.")
    },

    async verifyMfa(code) {
      const { mfaToken } = get().auth
      if (!mfaToken || !code) return false
      const args = [mfaToken, code, get().settings.keepSignedIn]
      return attemptSignIn("mfaVerify", args, "That code didn't work — try again.")
    },

    cancelMfa: () => changeAuth({ mfaToken: null, error: null, busy: false }),

    signInWithSso(email, keepSignedIn = true) {
      keep(keepSignedIn)
      return attemptSignIn("ssoSignIn", [email, keepSignedIn], "SSO sign-in failed.")
    },

    signInWithGoogle(keepSignedIn = true) {
      keep(keepSignedIn)
      return attemptSignIn("googleSignIn", [keepSignedIn], "Google sign-in failed.")
    },

    async signOut() {
      stopEventTracking()
      // What was said or deleted last is not in the account yet. A server that does not answer holds nobody up.
      await Promise.race([get().syncMyChats(), wait(LAST_SYNC_PATIENCE_MS)])
      resetChatSyncState()
      // The host forgets the tokens at once.
      void quietly(getBridge()?.api?.("logout"))
      leaveAccount(set)
      await get().saveLayout()
    },

    async refreshAccount() {
      if (isDemoMode()) return
      const before = get().account?.id
      const answer = await quietly(getBridge()?.api?.("me"))
      // Signed out, or in as somebody else, while the server was thinking.
      if (answer?.ok && get().account?.id === before) await replaceAccount(answer.data)
      void get().refreshVrel()
    },

    async saveCustomInstructions(instructions) {
      const { api } = getBridge() ?? {}
      if (!api) return { ok: false, error: "Not signed in." }
      const answer = await answered(api("setInstructions", instructions ?? ""))
      if (!answer?.ok) return { ok: false, error: answer?.error || "Could not save your instructions." }
      set({ account: mapAccountProfile(answer.data) })
      await get().saveLayout()
      return { ok: true }
    },

    async loadFriends() {
      if (!hasServerApi() || !get().account) {
        set({ friends: [], friendsLoaded: true })
        return
      }
      const answer = await quietly(listFriends())
      set({ friendsLoaded: true, ...(answer ? { friends: answer.friends } : {}) })
    },
  }
}
