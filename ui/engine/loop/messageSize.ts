import type { ModelMessage } from "../../../common/records/models.ts"

const MEDIA_PART_TOKENS = 1600
const CALL_FRAME_TOKENS = 10

/**
 * Sizes are estimates: no tokenizer runs in the page. English has 4 characters to a token, other alphabets about 2, and
 * in Chinese, Japanese and Korean each character is one.
 */
export function textTokens(text: string): number {
  let quarters = text.length
  for (let i = 0; i < text.length; i++) quarters += extraQuarters(text.charCodeAt(i))
  return quarters / 4
}

const extraQuarters = (code: number) => (code < 0x80 ? 0 : code < 0x2e80 ? 1 : 3)

/** The beginning of a text that has so many tokens. */
export function headOf(text: string, maxTokens: number): string {
  let quarters = 4 * maxTokens
  let end = 0
  while (end < text.length && quarters >= 1) quarters -= 1 + extraQuarters(text.charCodeAt(end++))
  return text.slice(0, end)
}

/** What one message weighs: its text and its tool calls, without pictures and sound. */
export function messageTokens({ content, tool_calls }: ModelMessage): number {
  return (
    (typeof content === "string" ? textTokens(content) : 0) + (tool_calls ? textTokens(JSON.stringify(tool_calls)) : 0)
  )
}

export function modelMessageText({ content }: ModelMessage): string {
  if (typeof content === "string") return content
  return (content ?? []).flatMap((part) => (part.type === "text" ? [part.text] : [])).join("\n")
}

export function estimateContextTokens(messages: readonly ModelMessage[]): number {
  let tokens = 0
  for (const { content, tool_calls } of messages) {
    if (typeof content === "string") tokens += textTokens(content)
    else for (const part of content ?? []) tokens += part.type === "text" ? textTokens(part.text) : MEDIA_PART_TOKENS
    for (const call of tool_calls ?? []) tokens += textTokens(call.function.arguments) + CALL_FRAME_TOKENS
  }
  return Math.ceil(tokens)
}
