import { nanoid } from "nanoid"
import { isRecord } from "../../../common/json.ts"
import type { Account } from "../../../common/records/account.ts"
import { mapAccountProfile } from "../../account/profile.ts"
import { getBridge, hasAppBridge } from "../../bridge.ts"
import { restoreCloudMarks } from "../cloudMarks.ts"
import { quietly, wait } from "../quietly.ts"
import { setSavedChats } from "../saving/appState.ts"
import { writeLayout } from "../saving/layout.ts"
import { startSaving } from "../saving/schedule.ts"
import { enterAccount, leaveAccount } from "../session.ts"
import type { GetState, SetState } from "../slice.ts"
import { restoredSyncCursor, setSyncCursor } from "../sync/cursor.ts"
import { leaveSync } from "../sync/triggers.ts"
import { followHost, loadFeatures, refreshAccountNowAndThen } from "./features.ts"
import { firstPicture } from "./firstPicture.ts"
import { restoredLayout } from "./restoreLayout.ts"
import { restoredWorkspace } from "./restoreWorkspace.ts"

/** Restores the last run, settles whether somebody is signed in, and then loads what further screens list. */
export async function startWorkspace(set: SetState, get: GetState): Promise<void> {
  const account = await restoreLayout(set, get)
  await restoreWorkspace(set, get)
  if (get().ui.assistantOpen) get().ensureAssistantChat()
  followHost(set, get)
  const signInSettled = settleSignIn(set, get, account)
  await firstPicture()
  loadFeatures(set, get)
  refreshAccountNowAndThen(get)
  await signInSettled
}

/** Answers the account that the last run was signed in with. */
async function restoreLayout(set: SetState, get: GetState): Promise<Account | null> {
  const saved = await quietly(getBridge()?.layout?.get?.())
  if (!isRecord(saved)) return null
  const account = saved.account ?? null
  restoreCloudMarks(saved)
  set((state) => restoredLayout(state, saved))
  // Nobody is signed in yet. A start without a network still has to find the account at the next one.
  if (saved.settings) await writeLayout({ ...get(), account })
  return account
}

const RETRY_DELAYS_MS = [250, 500, 1_000, 2_000, 4_000]

/** Saving begins only after the host has answered: an empty workspace must never take the place of an unread one. */
async function restoreWorkspace(set: SetState, get: GetState): Promise<void> {
  const read = getBridge()?.appState?.get
  if (!read) return
  for (const delayMs of [...RETRY_DELAYS_MS, null]) {
    try {
      const saved = await read()
      if (saved) {
        set((state) => restoredWorkspace(saved, state.lastChatConfig, nanoid(8)))
        setSyncCursor(restoredSyncCursor(saved))
        if (saved.split) setSavedChats(get().chats)
      }
      startSaving(get)
      return
    } catch {
      if (delayMs !== null) await wait(delayMs)
    }
  }
  const text = "Your saved chats could not be read. Nothing you do now will be saved: please restart the application."
  get().pushToast({ kind: "warn", text, ttl: 0 })
}

async function settleSignIn(set: SetState, get: GetState, lastAccount: Account | null): Promise<void> {
  const { isSignedIn, api } = getBridge() ?? {}
  if (!hasAppBridge() || !(await quietly(isSignedIn?.()))) {
    leaveAccount(set)
    void get().loadOrgs()
    void get().loadFriends()
    return
  }
  // The workspace opens at once, with what was last known of the account.
  if (lastAccount) set({ account: lastAccount, auth: { status: "signedIn", error: null, busy: false } })
  const answer = await quietly(api?.("me"))
  if (answer?.ok) enterAccount(set, get, mapAccountProfile(answer.data))
  else if (answer?.status === 401) {
    leaveSync()
    leaveAccount(set)
  } else if (!lastAccount) leaveAccount(set)
}
