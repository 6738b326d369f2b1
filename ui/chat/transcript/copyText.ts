import type { ChatMessage } from "../../../common/records/chat.ts"
import { stripTraceAnnotations } from "../../engine/text/traceNotes.ts"

/** The message as it goes to the clipboard. */
export function copyText({ role, segments }: Pick<ChatMessage, "role" | "segments">): string {
  const texts = segments.map((segment) => (segment.kind === "text" || segment.kind === "thinking" ? segment.text : ""))
  // What the user wrote is never cleaned up.
  return role === "user" ? texts.join("\n") : stripTraceAnnotations(texts.join("\n"))
}
