import type { ChatMessage } from "../../common/records/chat.ts"
import { messageText } from "./chatText.ts"

/** The messages behind the last "/clear". What came before stays on the screen, but no model is told of it again. */
export function sinceClear(messages: readonly ChatMessage[]): readonly ChatMessage[] {
  const command = messages.findLastIndex((one) => one.role === "user" && /^\s*\/clear(?!\S)/i.test(messageText(one)))
  if (command < 0) return messages
  // Its answer is cleared with it. A fork may end with the command, and go on with another message of the user.
  return messages.slice(command + (messages[command + 1]?.role === "assistant" ? 2 : 1))
}
