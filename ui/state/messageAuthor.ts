import type { Account } from "../../common/records/account.ts"
import type { Chat, ChatMessage } from "../../common/records/chat.ts"

export interface ShownAuthor {
  readonly label: string
  readonly isUser: boolean
}

/** Who wrote a message, or had it written. In a chat that nobody else is in, it is always the user. */
export function messageAuthor(
  chat: Pick<Chat, "sharedAuthors">,
  messageId: string,
  account: Pick<Account, "id" | "email"> | null,
): ShownAuthor {
  const author = chat.sharedAuthors?.[messageId]
  const isUser = !author || (author.id ? author.id === account?.id : author.email === account?.email)
  if (isUser) return { label: "You", isUser }
  return { label: author.name.trim().split(/\s+/)[0] || author.email, isUser }
}

/** Whether an answer of a shared chat was made on another computer, and may still be in the making there. */
export const isFromElsewhere = (
  { sharedAuthors }: Pick<Chat, "sharedAuthors">,
  { id, madeHere }: Pick<ChatMessage, "id" | "madeHere">,
): boolean => sharedAuthors?.[id] !== undefined && !madeHere
