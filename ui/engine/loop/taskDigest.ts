import type { ModelMessage } from "../../../common/records/models.ts"
import { modelMessageText } from "./messageSize.ts"

const MAX_EARLIER_MESSAGES = 6
const MAX_EARLIER_CHARS = 3000
const MAX_MESSAGE_CHARS = 1500

/** What the user wants, in few words, so that summaries made on the way keep what matters for it. */
export function buildTaskDigest(query: string, earlier: readonly ModelMessage[]): string {
  const texts: string[] = []
  let chars = 0
  for (const message of earlier.toReversed()) {
    if (texts.length >= MAX_EARLIER_MESSAGES || chars >= MAX_EARLIER_CHARS) break
    const text = message.role === "user" ? modelMessageText(message).trim() : ""
    if (!text) continue
    texts.unshift(text.length > MAX_MESSAGE_CHARS ? `${text.slice(0, MAX_MESSAGE_CHARS)}…` : text)
    chars += Math.min(text.length, MAX_MESSAGE_CHARS)
  }
  if (!texts.length) return query
  return `Earlier user messages in this conversation, oldest first:
${texts.map((text, index) => `${index + 1}. ${text}`).join("\n\n")}

Latest user message (the one this turn is carrying out):
${query || "(no text)"}`
}
