import type { ChatMessage } from "../../common/records/chat.ts"
import { messageText } from "./chatText.ts"

/** The messages behind the last "/clear". What came before stays on the screen, but no model is told of it again. */
export function sinceClear(messages: readonly ChatMessage[]): readonly ChatMessage[] {
  const command = messages.findLastIndex((one) => one.role === "user" && /^\s*\/clear(?!\S)/i.test(messageText(one)))
  // The command has an answer, which is cleared with it.
  return command < 0 ? messages : messages.slice(command + 2)
}
