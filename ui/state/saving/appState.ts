import type { Chat } from "../../../common/records/chat.ts"
import type { AppStateMeta, AppStatePatch } from "../../../common/records/workspace.ts"
import { getBridge } from "../../bridge.ts"
import { currentSyncCursor } from "../sync/cursor.ts"
import type { WorkspaceState } from "../workspaceState.ts"
import { stripModelAttachmentData } from "./stripAttachments.ts"

type Chats = Readonly<Record<string, Chat>>

/** The chats as the host has them. Null: unknown, so the next save is whole. */
let savedChats: Chats | null = null

/** After the start, when the host has every chat in a file of its own. */
export function setSavedChats(chats: Chats): void {
  savedChats = chats
}

/**
 * Sends the workspace to the host, of the chats only those that have changed. It does not wait: the host handles saves
 * in the order in which they were sent, also while the page unloads.
 */
export function persistAppState(state: WorkspaceState): void {
  const appState = getBridge()?.appState
  if (appState?.patch) {
    const patch = statePatch(state, savedChats)
    savedChats = state.chats
    appState.patch(patch).catch(() => {
      savedChats = null
    })
  } else if (appState?.set) {
    const whole = { ...stateMeta(state), chats: stripped(Object.values(state.chats)) }
    appState.set(whole).catch(() => undefined)
  }
}

export function statePatch(state: WorkspaceState, saved: Chats | null): AppStatePatch {
  return {
    meta: stateMeta(state),
    chats: stripped(Object.values(state.chats).filter((chat) => saved?.[chat.id] !== chat)),
    removed: Object.keys(saved ?? {}).filter((id) => !state.chats[id]),
    full: saved === null,
  }
}

function stateMeta(state: WorkspaceState): AppStateMeta {
  const { projects, activeProjectId, activeChatId, drafts, lastChatConfig, events, chats } = state
  return {
    projects,
    activeProjectId,
    activeChatId,
    drafts,
    lastChatConfig,
    events,
    chatSync: currentSyncCursor(),
    chatOrder: Object.keys(chats),
  }
}

function stripped(chats: readonly Chat[]): Chats {
  return Object.fromEntries(chats.map((chat) => [chat.id, stripModelAttachmentData(chat)]))
}
