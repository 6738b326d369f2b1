import { hasAppBridge } from "../../bridge.ts"
import type { GetState } from "../slice.ts"
import type { AppStore } from "../store.ts"
import { emptySync } from "./cursor.ts"

const CHAT_SYNC_DEBOUNCE_MS = 2_500
const CHAT_SYNC_PERIOD_MS = 45_000

let timer: ReturnType<typeof setTimeout> | undefined
let sync: (() => void) | undefined

/** Installs, once, all that starts a sync besides a change of the chats. */
export function installChatSyncTriggers(getState: GetState): void {
  if (sync || !hasAppBridge()) return
  sync = () => void getState().syncMyChats()
  const syncAll = () => {
    sync?.()
    // Who writes in a chat is to know that it is shared.
    void getState().syncSharedChats()
  }
  document.addEventListener("visibilitychange", syncAll)
  window.addEventListener("pageshow", syncAll)
  // Two windows can both be visible, and what was written in the other one belongs here before the next word.
  window.addEventListener("focus", syncAll)
  window.addEventListener("online", syncAll)
  setInterval(() => {
    if (document.visibilityState !== "hidden") sync?.()
  }, CHAT_SYNC_PERIOD_MS)
}

/** A burst of changes is pushed once, after the last of them. */
export function scheduleChatSync(): void {
  if (!sync) return
  clearTimeout(timer)
  timer = setTimeout(sync, CHAT_SYNC_DEBOUNCE_MS)
}

export function followSignIn(state: AppStore, before: AppStore): void {
  if (state.auth.status === "signedIn" && before.auth.status !== "signedIn") sync?.()
}

/** The next account begins from nothing. */
export function resetChatSyncState(): void {
  clearTimeout(timer)
  emptySync()
}
