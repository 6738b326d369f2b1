import type { Chat } from "../../common/records/chat.ts"
import { MAX_RECENT_CHATS } from "../../common/records/workspace.ts"

type Chats = Readonly<Record<string, Chat>>

/** The Assistant's chat and those beside Library documents belong to no project and never show in the sidebar. */
export function isListed(chat: Chat): boolean {
  return !chat.isAssistant && !chat.libraryDocId
}

/** The chat to show when another one goes away, "" when there is none. */
export function pickNextChat(
  chats: Chats,
  recentChatIds: readonly string[],
  leavingId: string,
  projectId?: string,
): string {
  const isLive = (chat: Chat | undefined): chat is Chat =>
    chat !== undefined && chat.id !== leavingId && isListed(chat) && !chat.archived
  const recent = recentChatIds.find((id) => isLive(chats[id]))
  if (recent) return recent
  const live = Object.values(chats).filter(isLive)
  return (live.find((chat) => chat.projectId === projectId) ?? live[0])?.id ?? ""
}

export function pushRecent(recentChatIds: readonly string[], chatId: string): readonly string[] {
  return [chatId, ...recentChatIds.filter((id) => id !== chatId)].slice(0, MAX_RECENT_CHATS)
}
