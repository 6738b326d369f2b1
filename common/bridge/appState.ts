import type { Chat } from "../records/chat.ts"
import type { AppStateMeta, AppStatePatch, SavedAppState, SavedChats, WorkspaceNews } from "../records/workspace.ts"
import { request, subscription } from "./kinds.ts"

export const appState = {
  appState: {
    /** `inPortions` leaves the chats that a window can begin without to `more`. */
    get: request<(options?: { readonly inPortions?: boolean }) => SavedAppState | null>(),
    /** The first of these chats, at least one. */
    more: request<(ids: readonly string[]) => SavedChats>(),
    set: request<(state: AppStateMeta & { readonly chats: Readonly<Record<string, Chat>> }) => boolean>(),
    /** True, or the changed chats whose files are damaged: they must be sent whole. */
    patch: request<(patch: AppStatePatch) => true | readonly string[]>(),
    /** This window begins to write the answer with this id. */
    growsHere: request<(messageId: string) => void>(),
    /** The last other window on this folder has ended, with all that it was doing. */
    onAlone: subscription<[]>(),
    /** Another one has written something. */
    onNews: subscription<[]>(),
    /** A portion of it, or null when there is nothing new. `heard` is the mark of the latest one that was taken in. */
    news: request<(heard: number) => WorkspaceNews | null>(),
  },
}
