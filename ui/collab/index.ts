import { provideServices } from "../state/services.ts"
import { clearSharedChatTyping, noteSharedChatTyping } from "./chat/sharedChatSessions.ts"

/**
 * What people do together: friends and teams, chats and documents that are shared, and documents that several people
 * edit at once. `session/coEditSession.ts` is where to start reading. Its code loads with the first shared chat or
 * document.
 */
export function startCollaboration(): void {
  provideServices({ noteSharedChatTyping, clearSharedChatTyping })
}
