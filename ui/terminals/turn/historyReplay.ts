import { countOf } from "../../../common/countOf.ts"
import type { ChatArtifact, ChatMessage } from "../../../common/records/chat.ts"
import { buildModelHistory } from "../../engine/history/modelHistory.ts"
import { modelMessageText } from "../../engine/loop/messageSize.ts"

const CLI_HISTORY_MAX_CHARS = 28_000

/** The conversation so far as one text, for an agent whose session knows nothing of it; "" without any. */
export function buildHistoryReplay(messages: readonly ChatMessage[], artifacts: readonly ChatArtifact[]): string {
  const entries = buildModelHistory(messages, artifacts, { hearing: false }).map(
    (message) => `${message.role === "user" ? "User" : "Assistant"}: ${modelMessageText(message)}`,
  )
  if (entries.length === 0) return ""
  const first = firstKept(entries)
  const omitted = first > 0 ? `[${countOf(first, "earliest message")} omitted to fit]\n\n` : ""
  return `<conversation_history>
This chat continues an earlier conversation (a branched chat, or one resumed under a fresh session). The transcript below has ALREADY happened - treat it as the conversation history: rely on it, don't repeat it back, and respond only to the new message that follows.

${omitted}${entries.slice(first).join("\n\n")}
</conversation_history>`
}

/** The newest entry is kept whole, whatever its length. */
function firstKept(entries: readonly string[]): number {
  let chars = -2
  const at = entries.findLastIndex((entry) => {
    chars += entry.length + 2
    return chars > CLI_HISTORY_MAX_CHARS
  })
  return Math.min(at + 1, entries.length - 1)
}
