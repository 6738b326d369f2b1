import type { Chat, ChatMessage } from "../../../common/records/chat.ts"
import { mapChanged } from "../../state/changes.ts"
import { messageAuthor } from "../../state/messageAuthor.ts"
import { useAppStore } from "../../state/store.ts"

/** In a shared chat others say "I" too: what they wrote begins with the name that the user sees above it. */
export function withSenders(chat: Chat, messages: readonly ChatMessage[]): readonly ChatMessage[] {
  const { account } = useAppStore.getState()
  return mapChanged(messages, (message) => {
    const { label, isUser } = messageAuthor(chat, message.id, account)
    if (message.role !== "user" || isUser) return message
    const sender = { kind: "text", text: `<sent_by>${label}, another person in this chat</sent_by>` } as const
    return { ...message, segments: [sender, ...message.segments] }
  })
}
