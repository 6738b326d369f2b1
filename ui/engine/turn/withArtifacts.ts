import type { ChatArtifact } from "../../../common/records/chat.ts"
import { isUserIn } from "../../kit/focus.ts"
import { changeChat } from "../../state/changes.ts"
import type { AppStore } from "../../state/store.ts"

/**
 * Adds to a chat what was made in it, and shows the newest beside it. For whoever is in another chat, or in something
 * else that was made, it waits as its card.
 */
export function withArtifacts(state: AppStore, chatId: string, made: readonly ChatArtifact[]): Partial<AppStore> {
  const newest = made.at(-1)
  const { activeArtifactId, coveredChatId } = state.ui
  const before = state.chats[chatId]?.artifacts.find(({ id }) => id === activeArtifactId)
  const isElsewhere = newest?.title !== before?.title && (coveredChatId === chatId || isUserIn(".artifact-panel"))
  const isShown = newest && state.activeChatId === chatId && !isElsewhere
  return {
    ...changeChat(state, chatId, ({ artifacts }) => ({ artifacts: [...artifacts, ...made] })),
    ...(isShown && { ui: { ...state.ui, activeArtifactId: newest.id, artifactPanelOpen: true } }),
  }
}
