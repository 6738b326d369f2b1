import type { ModelMessage } from "../../../common/records/models.ts"

// Sizes are estimates from characters, 4 to a token: no tokenizer runs in the page.
export const CHARS_PER_TOKEN = 4
const MEDIA_PART_TOKENS = 1600
const CALL_FRAME_CHARS = 40

/** What one message weighs: its text and its tool calls, without pictures and sound. */
export function messageChars(message: ModelMessage): number {
  const text = typeof message.content === "string" ? message.content.length : 0
  return text + (message.tool_calls ? JSON.stringify(message.tool_calls).length : 0)
}

export function modelMessageText({ content }: ModelMessage): string {
  if (typeof content === "string") return content
  return (content ?? []).flatMap((part) => (part.type === "text" ? [part.text] : [])).join("\n")
}

export function estimateContextTokens(messages: readonly ModelMessage[]): number {
  let chars = 0
  let media = 0
  for (const { content, tool_calls } of messages) {
    if (typeof content === "string") chars += content.length
    else {
      for (const part of content ?? []) {
        if (part.type === "text") chars += part.text.length
        else media++
      }
    }
    for (const call of tool_calls ?? []) chars += call.function.arguments.length + CALL_FRAME_CHARS
  }
  return Math.ceil(chars / CHARS_PER_TOKEN) + media * MEDIA_PART_TOKENS
}

/** The beginning and the end of a text that is too long for a small model, 70 to 30. */
export function withoutMiddle(text: string, maxChars: number): string {
  if (text.length <= maxChars) return text
  const head = Math.round(maxChars * 0.7)
  return `${text.slice(0, head)}\n\n…[middle omitted]…\n\n${text.slice(head - maxChars)}`
}
