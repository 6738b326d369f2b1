import { isRecord } from "../../../common/json.ts"
import type { TurnTranscript } from "../../../common/records/chat.ts"
import type { ContentPart, ModelMessage } from "../../../common/records/models.ts"
import { withoutMiddle } from "../../../common/withoutMiddle.ts"

const STORED_REPLY_CHARS = 40_000

const ROLES: readonly unknown[] = ["user", "assistant", "tool"]

/** Whether what was stored can be sent to a model again. */
export function isStoredTranscript(value: unknown): value is TurnTranscript {
  return (
    Array.isArray(value) &&
    value.length > 0 &&
    value.every(
      (entry) =>
        isRecord(entry) &&
        ROLES.includes(entry.role) &&
        (typeof entry.content === "string" || entry.content === null || entry.content === undefined) &&
        (entry.role !== "tool" || typeof entry.tool_call_id === "string"),
    )
  )
}

/** The copy of a turn's messages that is kept: texts alone, and every call with its result. */
export function sanitizeHistoryForStorage(messages: readonly ModelMessage[]): TurnTranscript {
  return pairToolResults(
    messages.flatMap((message) => {
      if (message.role === "system") return []
      const { tool_calls, ...rest } = message
      const content = Array.isArray(message.content) ? contentText(message.content) : message.content
      if (message.role !== "assistant") return [{ ...rest, content }]
      if (!tool_calls?.length && !content?.trim()) return []
      const calls = tool_calls?.map((call) => ({ ...call, function: { ...call.function } }))
      return [{ ...rest, content: content && shortenedReply(content), ...(calls?.length && { tool_calls: calls }) }]
    }),
  )
}

function contentText(parts: readonly ContentPart[]): string {
  const texts = parts.flatMap((part) => (part.type === "text" ? [part.text] : []))
  const media = parts.length - texts.length
  if (media === 1) texts.push("[An image or recording was attached here; not kept in the history.]")
  if (media > 1) texts.push(`[${media} images or recordings were attached here; not kept in the history.]`)
  return texts.join("\n")
}

const shortenedReply = (text: string): string =>
  withoutMiddle(text, STORED_REPLY_CHARS, {
    head: 3 / 4,
    note: (left) => `${left} characters of this reply cut from the middle to keep the history small`,
  })

/** Providers refuse a conversation in which a call and its result are not side by side. */
export function pairToolResults(messages: readonly ModelMessage[]): ModelMessage[] {
  const paired: ModelMessage[] = []
  for (let i = 0; i < messages.length; i++) {
    const message = messages[i]!
    if (message.role === "tool") continue
    paired.push(message)
    if (!message.tool_calls?.length) continue
    const results: ModelMessage[] = []
    while (messages[i + 1]?.role === "tool") results.push(messages[++i]!)
    for (const { id } of message.tool_calls) {
      paired.push(
        results.find((result) => result.tool_call_id === id) ?? {
          role: "tool",
          tool_call_id: id,
          content: "[No result: the turn was stopped before this call ran.]",
        },
      )
    }
  }
  return paired
}
