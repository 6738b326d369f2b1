import type { ChatMessage } from "../../../common/records/chat.ts"
import { stripTraceAnnotations } from "../../engine/text/traceNotes.ts"

/** The message as it goes to the clipboard. */
export function copyText({ segments }: Pick<ChatMessage, "segments">): string {
  const texts = segments.map((segment) => (segment.kind === "text" || segment.kind === "thinking" ? segment.text : ""))
  return stripTraceAnnotations(texts.join("\n"))
}
