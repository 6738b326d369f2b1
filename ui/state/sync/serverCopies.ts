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

/** After a start. */
export function noteUnchangedCopies(chats: Readonly<Record<string, Chat>>, { pushed }: ChatSyncCursor): void {
  for (const chat of Object.values(chats))
    if (chat.updatedAt === pushed[chat.id] && !serverCopies.has(chat.id)) noteServerCopy(chat)
}

export const forgetServerCopies = (): void => serverCopies.clear()
