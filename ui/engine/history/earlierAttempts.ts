import type { Chat, ChatMessage } from "../../../common/records/chat.ts"
import { answersTo, isRequest } from "../../state/requests.ts"
import { toolStepsMarker } from "./toolStepsMarker.ts"

/**
 * A request that is tried again goes to a fork from before it, whose model would run a second time what the attempts
 * before have already sent or written. Empty when none of them ran a tool, and for every later request of the fork.
 */
export function earlierAttemptsBlock(chat: Chat, chats: Readonly<Record<string, Chat>>): string {
  const asked = chat.forkPointIndex
  if (asked === undefined || chat.messages.findLastIndex(isRequest) !== asked) return ""
  const done: string[] = []
  const line = [chat]
  for (let fork = chat; fork.forkPointIndex === asked; ) {
    const parent = chats[fork.parentChatId ?? ""]
    if (!parent || line.includes(parent) || parent.messages[asked]?.id !== fork.forkedFromMessageId) break
    done.unshift(...toolNotes(answersTo(parent.messages, asked)))
    line.push(parent)
    fork = parent
  }
  if (!done.length) return ""
  return `<earlier_attempts>
The user has sent this message before, perhaps in other words, and then put that attempt aside. What it did still stands, though you don't see its results:
${done.join("\n")}
Read again what you need. Before you send, write, run or change anything, look at how things stand, and don't do a second time what is already done.
</earlier_attempts>`
}

const toolNotes = (messages: readonly ChatMessage[]) =>
  messages
    .flatMap(({ segments }) => segments.map((segment) => (segment.kind === "tools" ? toolStepsMarker(segment) : "")))
    .filter(Boolean)
