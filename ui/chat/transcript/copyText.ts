import type { ChatMessage } from "../../../common/records/chat.ts"
import { withClosedFence } from "../../engine/text/findFences.ts"
import { stripTraceAnnotations } from "../../engine/text/traceNotes.ts"

/** The message as it goes to the clipboard. What is copied often goes to somebody else: thoughts stay behind the answer. */
export function copyText({ role, segments }: Pick<ChatMessage, "role" | "segments">): string {
  const hasAnswer = segments.some((segment) => segment.kind === "text" && segment.text.trim() !== "")
  const texts = segments.flatMap((segment) =>
    segment.kind === "text" || (segment.kind === "thinking" && !hasAnswer) ? segment.text : [],
  )
  // What the user wrote is never cleaned up.
  if (role === "user") return texts.join("\n")
  const paragraphs = texts.map((text) => text.replace(/^\n+/, "").trimEnd()).filter(Boolean)
  const closed = paragraphs.map((text, index) => (index < paragraphs.length - 1 ? withClosedFence(text) : text))
  return stripTraceAnnotations(closed.join("\n\n"))
}
