import type { TurnTranscript } from "../records/chat.ts"
import { request } from "./kinds.ts"

export const chatContext = {
  chatContext: {
    put: request<(chatId: string, messageId: string, messages: TurnTranscript) => boolean>(),
    /** Raw JSON texts by message id. */
    get: request<(chatId: string, messageIds: readonly string[]) => Readonly<Record<string, string>>>(),
    /** When the last turn of the chat was stored. */
    lastAt: request<(chatId: string) => number | null>(),
    drop: request<(chatId: string, messageId?: string) => boolean>(),
  },
}
