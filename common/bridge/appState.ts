import type { Chat } from "../records/chat.ts"
import type { AppStateMeta, AppStatePatch, SavedAppState, SavedChats } from "../records/workspace.ts"
import { request } from "./kinds.ts"

export const appState = {
  appState: {
    /** `inPortions` leaves the chats that a window can begin without to `more`. */
    get: request<(options?: { readonly inPortions?: boolean }) => SavedAppState | null>(),
    /** The first of these chats, at least one. */
    more: request<(ids: readonly string[]) => SavedChats>(),
    set: request<(state: AppStateMeta & { readonly chats: Readonly<Record<string, Chat>> }) => boolean>(),
    patch: request<(patch: AppStatePatch) => boolean>(),
  },
}
