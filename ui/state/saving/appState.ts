import { messageOf } from "../../../common/failure.ts"
import type { Chat } from "../../../common/records/chat.ts"
import type { AppStateMeta, AppStatePatch } from "../../../common/records/workspace.ts"
import { getBridge } from "../../bridge.ts"
import { currentSyncCursor } from "../sync/cursor.ts"
import type { WorkspaceState } from "../workspaceState.ts"
import { stripModelAttachmentData } from "./stripAttachments.ts"

type Chats = Readonly<Record<string, Chat>>

/** The chats as the host has them. Null: unknown, so the next save is whole. */
let lastSavedChats: Chats | null = null

/** After the start, when the host has every chat in a file of its own. */
export function setSavedChats(chats: Chats): void {
  lastSavedChats = chats
}

/** For chats that come after the start. */
export function addSavedChats(chats: Chats): void {
  lastSavedChats &&= { ...lastSavedChats, ...chats }
}

/**
 * Sends the workspace to the host, of the chats only those that have changed. It does not wait: the host handles saves
 * in the order in which they were sent, also while the page unloads. `onAnswer` hears why a save was refused, or null.
 */
export function persistAppState(state: WorkspaceState, onAnswer: (failure: string | null) => void): void {
  const appState = getBridge()?.appState
  const refused = (error: unknown) => {
    lastSavedChats = null
    onAnswer(messageOf(error))
  }
  if (appState?.patch) {
    const patch = statePatch(state, lastSavedChats)
    lastSavedChats = state.chats
    appState.patch(patch).then(() => onAnswer(null), refused)
  } else if (appState?.set) {
    const whole = { ...persistedMeta(state), chats: stripped(Object.values(state.chats)) }
    appState.set(whole).then(() => onAnswer(null), refused)
  }
}

export function statePatch(state: WorkspaceState, saved: Chats | null): AppStatePatch {
  return {
    meta: persistedMeta(state),
    chats: stripped(Object.values(state.chats).filter((chat) => saved?.[chat.id] !== chat)),
    removed: Object.keys(saved ?? {}).filter((id) => !state.chats[id]),
    // A whole save would remove the chats that are still to come.
    full: saved === null && state.comingChatIds.length === 0,
  }
}

function persistedMeta(state: WorkspaceState): AppStateMeta {
  const { projects, activeProjectId, activeChatId, unsaved, lastChatConfig, events, chats } = state
  return {
    projects,
    activeProjectId,
    activeChatId,
    drafts: draftsWithQueued(state),
    unsaved,
    lastChatConfig,
    events,
    chatSync: currentSyncCursor(),
    chatOrder: [...Object.keys(chats), ...state.comingChatIds],
  }
}

/** Nothing is sent by itself after a start, so what waits now is in the message box then, before what was there. */
function draftsWithQueued({ drafts, queued }: WorkspaceState): WorkspaceState["drafts"] {
  const waiting = Object.entries(queued).map(([chatId, messages]) => [
    chatId,
    [...messages.map(({ text }) => text), drafts[chatId]].filter(Boolean).join("\n"),
  ])
  return { ...drafts, ...Object.fromEntries(waiting) }
}

function stripped(chats: readonly Chat[]): Chats {
  return Object.fromEntries(chats.map((chat) => [chat.id, stripModelAttachmentData(chat)]))
}
