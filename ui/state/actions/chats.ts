import type { ChatMoveTarget } from "../../../common/records/workspace.ts"
import type { Slice } from "../slice.ts"

export interface NewChatOptions {
  readonly title?: string
  /** With a model of its own, the chat takes no effort or engine from the last one. */
  readonly model?: string
  readonly groupId?: string | null
}

export interface ChatActions {
  createChat: (projectId?: string | null, options?: NewChatOptions) => string
  renameChat: (chatId: string, title: string) => void
  /** Archives, or restores. */
  archiveChat: (chatId: string) => void
  setChatArchived: (chatId: string, archived: boolean) => void
  archiveChats: (chatIds: readonly string[], archived: boolean) => void
  deleteChat: (chatId: string) => void
  deleteChats: (chatIds: readonly string[]) => void
  clearChat: (chatId: string) => void
  moveChatTo: (chatId: string, target: ChatMoveTarget) => void
  /** Asks first when the chat has links. */
  requestChatMove: (chatId: string, target: ChatMoveTarget) => void
  confirmChatMove: () => void
  cancelChatMove: () => void
  startLinking: (chatId: string) => void
  cancelLinking: () => void
  linkChats: (chatId: string, otherId: string) => void
  unlinkChats: (chatId: string, otherId: string) => void
}

export const chatActions: Slice<ChatActions> = () => ({}) as ChatActions
