import type { Chat, ChatMessage } from "../../../common/records/chat.ts"
import { mapChanged } from "../../state/changes.ts"
import { messageAuthor } from "../../state/messageAuthor.ts"
import { useAppStore } from "../../state/store.ts"

/** In a shared chat others say "I" too: what they wrote begins with their name. */
export function withSenders(chat: Chat, messages: readonly ChatMessage[]): readonly ChatMessage[] {
  const { account } = useAppStore.getState()
  return mapChanged(messages, (message) => {
    const author = chat.sharedAuthors?.[message.id]
    if (message.role !== "user" || !author || messageAuthor(chat, message.id, account).isUser) return message
    // The first name, which the user sees, may be that of two, and sometimes the whole one is.
    const name = author.name.trim() || author.email
    const isAlone = Object.values(chat.sharedAuthors ?? {}).every(
      (other) => other.name.trim() !== name || other.email === author.email,
    )
    const called = isAlone ? name : `${name} (${author.email})`
    const sender = { kind: "text", text: `<sent_by>${called}, another person in this chat</sent_by>` } as const
    return { ...message, segments: [sender, ...message.segments] }
  })
}
