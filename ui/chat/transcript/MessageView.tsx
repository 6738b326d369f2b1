import { memo } from "react"
import type { ChatMessage } from "../../../common/records/chat.ts"
import { messageAuthor } from "../../state/messageAuthor.ts"
import { useAppStore } from "../../state/store.ts"
import { AssistantMessage } from "./AssistantMessage.tsx"
import { UserMessage } from "./UserMessage.tsx"

/** One message. The store replaces records, so it is drawn anew only when something in it has changed. */
export const MessageView = memo(function MessageView({ chatId, message }: { chatId: string; message: ChatMessage }) {
  const isShared = useAppStore((state) =>
    Boolean(state.chats[chatId]?.sharedDocId ?? state.chats[chatId]?.sharingEnded),
  )
  const author = useAppStore(({ chats, account }) => {
    const chat = chats[chatId]
    return chat && isShared ? messageAuthor(chat, message.id, account).label : undefined
  })
  const isUser = useAppStore(({ chats, account }) => {
    const chat = chats[chatId]
    return !chat || messageAuthor(chat, message.id, account).isUser
  })
  return (
    <>
      {author && <p className={message.role === "user" ? "author right" : "author"}>{author}</p>}
      {message.role === "user" ? (
        <UserMessage chatId={chatId} message={message} isUser={isUser} />
      ) : (
        <AssistantMessage chatId={chatId} message={message} />
      )}
    </>
  )
})
