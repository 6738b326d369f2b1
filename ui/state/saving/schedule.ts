import { hasAppBridge } from "../../bridge.ts"
import type { AppStore } from "../store.ts"
import { persistAppState } from "./appState.ts"

const SAVE_DELAY_MS = 700
/** A long answer changes its chat without a pause. A crash must not take all of it. */
const LONGEST_WAIT_MS = 5_000
const RETRY_MS = 30_000
/** Between two portions of many chats the page draws. */
const PORTION_PAUSE_MS = 20

let timer: ReturnType<typeof setTimeout> | undefined
let waitingSince = 0
let readState: (() => AppStore) | undefined

/** From now on the workspace is saved 700 ms after its last change, and when the page unloads. */
export function installPersistence(getState: () => AppStore): void {
  if (readState || !hasAppBridge()) return
  readState = getState
  // The host sends the first one before it closes the window. When the user closes it, there is only the second.
  window.addEventListener("closing", flushStateSave)
  window.addEventListener("pagehide", flushStateSave)
  window.addEventListener("beforeunload", (event) => {
    if (!isUnsaved) return
    // The disk may have room by the time the user has answered the browser's question.
    flushStateSave()
    event.preventDefault()
  })
}

export function scheduleStateSave(): void {
  if (!readState) return
  const now = Date.now()
  if (timer === undefined) waitingSince = now
  clearTimeout(timer)
  const left = waitingSince + LONGEST_WAIT_MS - now
  timer = setTimeout(savePortion, Math.max(0, Math.min(SAVE_DELAY_MS, left)))
}

/** Sends all that is not saved yet, at once. */
export function flushStateSave(): void {
  while (!sendPortion());
}

function savePortion(): void {
  if (!sendPortion()) timer ??= setTimeout(savePortion, PORTION_PAUSE_MS)
}

/** Whether that was all. */
function sendPortion(): boolean {
  clearTimeout(timer)
  timer = undefined
  const state = readState?.()
  if (!state) return true
  return persistAppState(state, (failure, isLeft) => {
    tellOfFailure(failure, state)
    if (isLeft) scheduleStateSave()
  })
}

let isUnsaved = false
const NOTICE = "unsaved"

/** Once, until a save has succeeded again. */
function tellOfFailure(failure: string | null, { pushToast, dismissToast }: AppStore): void {
  const text = `Your latest changes could not be saved. ${failure}`
  if (failure !== null && !isUnsaved) pushToast({ id: NOTICE, kind: "warn", text, ttl: 0 })
  if (failure === null && isUnsaved) dismissToast(NOTICE)
  isUnsaved = failure !== null
  // The disk may have room again, and the user may change nothing more before a crash.
  if (isUnsaved) timer ??= setTimeout(flushStateSave, RETRY_MS)
}

/** The fields whose change is worth a save. */
export function isWorthSaving(state: AppStore, before: AppStore): boolean {
  return (
    state.chats !== before.chats ||
    state.projects !== before.projects ||
    state.activeProjectId !== before.activeProjectId ||
    state.activeChatId !== before.activeChatId ||
    state.drafts !== before.drafts ||
    state.queued !== before.queued ||
    state.unsaved !== before.unsaved ||
    state.events !== before.events
  )
}
