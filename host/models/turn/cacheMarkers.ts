import type { ModelMessage } from "../../../common/records/models.ts"

/**
 * Marks where Anthropic models should cache the prompt: after the system prompt, after the last user message and,
 * `withTail`, after the newest tool results, which every later round of the turn sends again. The given messages stay
 * as they are.
 */
export function markAnthropicCaching(messages: readonly ModelMessage[], withTail: boolean): readonly ModelMessage[] {
  const lastUser = messages.findLastIndex((message, index) => index > 0 && message.role === "user" && hasText(message))
  const tail = messages.findLastIndex(
    (message, index) =>
      index > lastUser && (message.role === "tool" || message.role === "assistant") && hasText(message),
  )
  const marked = new Set([messages[0]?.role === "system" ? 0 : -1, lastUser, withTail ? tail : -1])
  return messages.map((message, index) => (marked.has(index) && hasText(message) ? withMarker(message) : message))
}

const hasText = (message: ModelMessage) => typeof message.content === "string" && message.content !== ""

const withMarker = (message: ModelMessage): ModelMessage => ({
  ...message,
  content: [{ type: "text", text: String(message.content), cache_control: { type: "ephemeral" } }],
})
