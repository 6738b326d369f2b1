import type { ChatMessage } from "../../../common/records/chat.ts"

const KEPT_CHARS = 60_000
const KEPT_MESSAGE_CHARS = 4000

/** What a message says, without its cards. */
export function messageTextOf({ segments }: ChatMessage): string {
  return segments
    .flatMap((segment) => (segment.kind === "text" ? [segment.text] : []))
    .join("\n")
    .trim()
}

/** The user's own words from the folded part, oldest first. */
export function keptUserMessages(folded: readonly ChatMessage[]): string[] {
  const kept: string[] = []
  let chars = 0
  for (const message of folded.toReversed()) {
    if (chars >= KEPT_CHARS) break
    const text = message.role === "user" && !message.protocol ? messageTextOf(message) : ""
    if (!text) continue
    kept.unshift(text.length > KEPT_MESSAGE_CHARS ? `${text.slice(0, KEPT_MESSAGE_CHARS)}…` : text)
    chars += kept[0]!.length
  }
  return kept
}

/** The first message of a history whose beginning was folded. */
export function compactionSummaryMessage(summary: string, userMessages: readonly string[]): string {
  const own = userMessages.length
    ? `

The user's own messages from that earlier part, word for word, oldest first:

${userMessages.map((text, index) => `${index + 1}. ${text}`).join("\n\n")}`
    : ""
  return `<conversation_summary>
The earlier part of this conversation was compacted to save context. Here is a summary of everything that happened before the messages that follow — treat it as established fact and continue from it:

${summary}${own}
</conversation_summary>`
}
