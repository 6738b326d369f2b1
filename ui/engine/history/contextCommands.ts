import type { ChatMessage } from "../../../common/records/chat.ts"
import { messageTextOf } from "../compaction/summaryMessage.ts"

const COMMANDS = ["/compact", "/context", "/usage", "/cost", "/clear"] as const
export type SlashCommand = (typeof COMMANDS)[number]

/** The command that a message is, or undefined for a message to the model. */
export function slashCommandOf(text: string): SlashCommand | undefined {
  const [first = ""] = text.trim().toLowerCase().split(/\s/, 1)
  return COMMANDS.find((command) => command === first)
}

/** What was said to the model, and not to the application. */
export function withoutCommands(messages: readonly ChatMessage[]): readonly ChatMessage[] {
  const isCommand = (message: ChatMessage | undefined) =>
    message?.role === "user" && slashCommandOf(messageTextOf(message)) !== undefined
  return messages.filter(
    (message, index) => !isCommand(message) && (message.role === "user" || !isCommand(messages[index - 1])),
  )
}
