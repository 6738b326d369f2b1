import type { Chat } from "../records/chat.ts"
import type { AppStateMeta, AppStatePatch, SavedAppState } from "../records/workspace.ts"
import { request } from "./kinds.ts"

export const appState = {
  appState: {
    get: request<() => SavedAppState | null>(),
    set: request<(state: AppStateMeta & { readonly chats: Readonly<Record<string, Chat>> }) => boolean>(),
    patch: request<(patch: AppStatePatch) => boolean>(),
  },
}
