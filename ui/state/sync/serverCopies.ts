import type { Chat } from "../../../common/records/chat.ts"
import type { ChatSyncCursor } from "../../../common/records/workspace.ts"

/**
 * The chats as the server has them, as far as this page knows. Of two copies that differ, this tells which side has
 * changed a field. What was said is left out: a server that was sent two copies at once has kept one of them, so a
 * message that its copy lacks was not removed for that.
 */
const serverCopies = new Map<string, Chat>()

export const serverCopyOf = (chatId: string): Chat | undefined => serverCopies.get(chatId)

export function noteServerCopy(chat: Chat): void {
  serverCopies.set(chat.id, { ...chat, messages: [], artifacts: [] })
}

/** What the server has was read from the disk, or another window on this folder has exchanged it. */
export function noteUnchangedCopies(chats: Readonly<Record<string, Chat>>, { pushed }: ChatSyncCursor): void {
  for (const chat of Object.values(chats)) {
    const isNoted = serverCopies.get(chat.id)?.updatedAt === chat.updatedAt
    if (chat.updatedAt === pushed[chat.id] && !isNoted) noteServerCopy(chat)
  }
}

export const forgetServerCopies = (): void => serverCopies.clear()
