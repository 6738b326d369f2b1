import type { Chat } from "../records/chat.ts"
import type { AppStateMeta, AppStatePatch, ReadChats, SavedAppState } from "../records/workspace.ts"
import { request, requestNow } from "./kinds.ts"

export const appState = {
  appState: {
    get: request<() => SavedAppState | null>(),
    /** The same for a quick start: most chats come without their messages and artifacts. */
    open: request<() => SavedAppState | null>(),
    /** The first of these chats whole, at least one, as many as travel well together. */
    chats: request<(ids: readonly string[]) => ReadChats>(),
    chatsNow: requestNow<(ids: readonly string[]) => ReadChats>("appState.chats"),
    set: request<(state: AppStateMeta & { readonly chats: Readonly<Record<string, Chat>> }) => boolean>(),
    patch: request<(patch: AppStatePatch) => boolean>(),
  },
}
