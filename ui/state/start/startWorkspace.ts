import { nanoid } from "nanoid"
import { isRecord } from "../../../common/json.ts"
import type { Account } from "../../../common/records/account.ts"
import type { SavedLayout } from "../../../common/records/settings.ts"
import type { SavedAppState } from "../../../common/records/workspace.ts"
import { isDemoMode } from "../../account/callServer.ts"
import { mapAccountProfile } from "../../account/profile.ts"
import { getBridge, hasAppBridge } from "../../bridge.ts"
import { restoreCloudMarks } from "../cloud/cloudMarks.ts"
import { patiently, quietly } from "../quietly.ts"
import { resumeTerminals } from "../resumeTerminals.ts"
import { persistedMeta, setSaved } from "../saving/appState.ts"
import { writeLayout } from "../saving/layout.ts"
import { followOtherWindows } from "../saving/otherWindows.ts"
import { asSaved } from "../saving/repairChats.ts"
import { installPersistence } from "../saving/schedule.ts"
import { enterAccount, leaveAccount } from "../session.ts"
import type { GetState, SetState } from "../slice.ts"
import { restoredSyncCursor, setSyncCursor } from "../sync/cursor.ts"
import { resetChatSyncState } from "../sync/triggers.ts"
import { bringComingChats } from "./comingChats.ts"
import { followHost, loadFeatures, refreshAccountNowAndThen, startBackgroundWork } from "./features.ts"
import { firstPicture } from "./firstPicture.ts"
import { restoredLayout } from "./restoreLayout.ts"
import { restoredWorkspace } from "./restoreWorkspace.ts"

/** Restores the last run, settles whether somebody is signed in, and then loads what the first picture does not show. */
export async function startWorkspace(set: SetState, get: GetState): Promise<void> {
  // All at once: the window is empty until the last of them is answered.
  const { layout, isSignedIn } = getBridge() ?? {}
  const savedLayout = quietly(layout?.get?.())
  const reading = patiently(askForWorkspace)
  const holdsTokens = quietly(isSignedIn?.())

  const account = restoreLayout(set, get, await savedLayout)
  const saved = await reading
  restoreWorkspace(set, get, saved)
  if (get().ui.assistantOpen) get().ensureAssistantChat()
  followHost(set, get)
  await resumeTerminals(set, get)
  if (isDemoMode()) await enterDemo(set, get)
  const signInSettled = isDemoMode() || settleSignIn(set, get, account, (await holdsTokens) === true)
  await firstPicture()
  const allChatsCame = bringComingChats(set, get, saved?.chatOrder ?? [])
  loadFeatures(set, get)
  refreshAccountNowAndThen(get)
  if (await allChatsCame) {
    followOtherWindows(set, get)
    startBackgroundWork(get)
  } else warn(get, "Some of your saved chats could not be read. Please restart the application.")
  await signInSettled
}

declare global {
  interface Window {
    /** Asked for by index.html, before this code has loaded. */
    savedWorkspace?: Promise<SavedAppState | null> | undefined
  }
}

async function askForWorkspace(): Promise<SavedAppState | null> {
  const answer = window.savedWorkspace ?? getBridge()?.appState?.get?.({ inPortions: true })
  window.savedWorkspace = undefined
  return (await answer) ?? null
}

/** Answers the account that the last run was signed in with. */
function restoreLayout(set: SetState, get: GetState, saved: Partial<SavedLayout> | null | undefined): Account | null {
  if (!isRecord(saved)) return null
  const account = saved.account ?? null
  restoreCloudMarks(saved)
  set((state) => restoredLayout(state, saved))
  // Nobody is signed in yet. A start without a network still has to find the account at the next one.
  if (saved.settings) void writeLayout({ ...get(), account })
  return account
}

/**
 * Null: nothing was ever saved. Undefined: the host did not answer, and then nothing is saved either, because an empty
 * workspace must never take the place of an unread one.
 */
function restoreWorkspace(set: SetState, get: GetState, saved: SavedAppState | null | undefined): void {
  try {
    if (saved === undefined) throw new Error("The host did not answer.")
    if (saved) {
      set((state) => restoredWorkspace(saved, state.lastChatConfig, nanoid(8)))
      setSyncCursor(restoredSyncCursor(saved))
      if (saved.split) setSaved({ chats: asSaved(Object.values(get().chats), saved.chats) })
    }
    setSaved({ meta: persistedMeta(get()) })
    installPersistence(get)
  } catch {
    warn(get, "Your saved chats could not be read. Nothing you do now will be saved: please restart the application.")
  }
}

const warn = (get: GetState, text: string) => get().pushToast({ kind: "warn", text, ttl: 0 })

async function enterDemo(set: SetState, get: GetState): Promise<void> {
  const [{ demoAccount, demoFriends }, { demoWorkflows }] = await Promise.all([
    import("../../account/demo/people.ts"),
    import("../../account/demo/workflows.ts"),
  ])
  set({ friends: demoFriends, workflows: demoWorkflows, activeWorkflowId: demoWorkflows[0]!.id })
  enterAccount(set, get, demoAccount)
}

async function settleSignIn(
  set: SetState,
  get: GetState,
  lastAccount: Account | null,
  holdsTokens: boolean,
): Promise<void> {
  if (!hasAppBridge() || !holdsTokens) {
    leaveAccount(set)
    void get().loadOrgs()
    void get().loadFriends()
    return
  }
  // The workspace opens at once, with what was last known of the account.
  if (lastAccount) set({ account: lastAccount, auth: { status: "signedIn", error: null, busy: false } })
  const answer = await quietly(getBridge()?.api?.("me"))
  if (answer?.ok) enterAccount(set, get, mapAccountProfile(answer.data))
  else if (answer?.status === 401) {
    resetChatSyncState()
    leaveAccount(set)
  } else if (!lastAccount) leaveAccount(set)
}
