import type { QueuedMessage, SendOptions } from "../../../common/records/chat.ts"
import type { Slice } from "../slice.ts"

export interface SendingActions {
  /** Without a chat id it goes into the active chat. While the chat answers, it waits in the queue. */
  sendMessage: (text: string, chatId?: string, options?: SendOptions) => void
  queueMessage: (chatId: string, text: string, options?: SendOptions) => void
  /** Takes a message back. Null: it has been sent already. */
  dequeueMessage: (chatId: string, queuedId: string) => QueuedMessage | null
  flushQueue: (chatId: string) => void
  stopStreaming: (chatId: string) => void
  respondFromFork: (chatId: string, text: string) => boolean
}

export const sendingActions: Slice<SendingActions> = () => ({}) as SendingActions
