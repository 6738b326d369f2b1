import type { ChatMessage } from "../records/chat.ts"

/** The messages behind the last "/clear". What came before stays on the screen, but no model is told of it again. */
export function sinceClear(messages: readonly ChatMessage[]): readonly ChatMessage[] {
  const command = messages.findLastIndex((one) => one.role === "user" && /^\s*\/clear(?!\S)/i.test(textOf(one)))
  if (command < 0) return messages
  // Its answer is cleared with it. A fork may end with the command, and go on with another message of the user.
  return messages.slice(command + (messages[command + 1]?.role === "assistant" ? 2 : 1))
}

const textOf = ({ segments }: ChatMessage) =>
  segments.flatMap((segment) => (segment.kind === "text" ? segment.text : [])).join("\n")
