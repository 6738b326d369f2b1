import type { Account } from "../../../common/records/account.ts"
import type { Chat, ChatMessage, SegmentKind } from "../../../common/records/chat.ts"
import { isFromElsewhere, messageAuthor } from "../../state/messageAuthor.ts"
import { isGrowingInOtherWindow } from "../../state/turnDrivers.ts"
import { holdsTurn } from "../../state/waitingSteps.ts"

/** Whether the buttons of a card do something here and now. */
export function cardEnabled(
  chat: Pick<Chat, "messages" | "sharedAuthors">,
  message: Pick<ChatMessage, "id" | "streaming" | "madeHere">,
  kind: SegmentKind,
  streaming: boolean,
  account: Pick<Account, "id" | "email"> | null,
): boolean {
  // Whoever has changed what others see of the user cannot make them press anything here.
  if (isFromElsewhere(chat, message) || !messageAuthor(chat, message.id, account).isUser) return false
  if (!holdsTurn(kind)) return true
  if (isGrowingInOtherWindow(message)) return false
  // Others may have written below a card that still waits.
  const isLastAnswer = () => chat.messages.findLast(({ role }) => role === "assistant")?.id === message.id
  return streaming && (message.streaming === true || isLastAnswer())
}
