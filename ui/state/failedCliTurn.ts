import type { Chat, SegmentOf } from "../../common/records/chat.ts"

/** What a command-line turn left in its message when it failed. */
export function cliErrorOf(chat: Chat, messageId: string): SegmentOf<"cli_error"> | undefined {
  const message = chat.messages.find(({ id }) => id === messageId)
  return message?.segments.find((segment) => segment.kind === "cli_error")
}

/** What the user said last before a message. */
export function userTextBefore(chat: Chat, messageId: string): string | undefined {
  const index = chat.messages.findIndex(({ id }) => id === messageId)
  const asked = chat.messages.slice(0, Math.max(index, 0)).findLast(({ role }) => role === "user")
  return asked?.segments
    .flatMap((segment) => (segment.kind === "text" ? [segment.text] : []))
    .join("\n")
    .trim()
}
