import type { TurnTranscript } from "../records/chat.ts"
import { request } from "./kinds.ts"

export const chatContext = {
  chatContext: {
    put: request<(chatId: string, messageId: string, messages: TurnTranscript) => boolean>(),
    /** Raw JSON texts by message id. */
    get: request<(chatId: string, messageIds: readonly string[]) => Readonly<Record<string, string>>>(),
    drop: request<(chatId: string, messageId?: string) => boolean>(),
  },
}
