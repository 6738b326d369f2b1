import type { ChatMessage, SegmentKind } from "../../../common/records/chat.ts"
import { useAppStore } from "../../state/store.ts"
import { cardEnabled } from "./cardEnabled.ts"

export function useCardEnabled(chatId: string, message: ChatMessage, kind: SegmentKind): boolean {
  return useAppStore(({ chats, streaming, account }) => {
    const chat = chats[chatId]
    return chat !== undefined && cardEnabled(chat, message, kind, streaming[chatId] === true, account)
  })
}
