import { followAnswers } from "./documentsInWork.ts"
import { followTimeZone } from "./followTimeZone.ts"
import { offerToRunRoutines } from "./offerToRunRoutines.ts"
import { keepTerminals } from "./resumeTerminals.ts"
import { isWorthSaving, scheduleStateSave } from "./saving/schedule.ts"
import type { AppStore } from "./store.ts"
import { followSignIn, scheduleChatSync } from "./sync/triggers.ts"
import { followTurns } from "./turns.ts"

/** What follows a change of the state, whoever made it. */
export function watchStore(state: AppStore, before: AppStore): void {
  followAnswers(state, before)
  followTurns(state, before)
  if (isWorthSaving(state, before)) scheduleStateSave()
  if (state.chats !== before.chats) scheduleChatSync()
  followSignIn(state, before)
  offerToRunRoutines(state, before)
  if (state.settings !== before.settings) void followTimeZone(state)
  keepTerminals(state, before)
}
