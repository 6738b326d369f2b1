import { useRef } from "react"
import type { Chat } from "../../../common/records/chat.ts"
import { useAppStore } from "../../state/store.ts"
import { waitsForUser } from "./waitingSteps.ts"

/** Tells those who do not see the transcript how far the answer is. */
export function SpokenStatus({ chatId }: { chatId: string }) {
  const isStreaming = useAppStore((state) => state.streaming[chatId] === true)
  const isWaiting = useAppStore(({ chats, streaming }) => streaming[chatId] === true && asksUser(chats[chatId]))
  const hasWorked = useRef(false)
  hasWorked.current ||= isStreaming
  const status = isWaiting ? "Waiting for your permission" : isStreaming ? "Working" : "Answer finished"
  return (
    <p className="unseen" role="status">
      {hasWorked.current && status}
    </p>
  )
}

function asksUser(chat: Chat | undefined): boolean {
  const segments = chat?.messages.findLast(({ role }) => role === "assistant")?.segments ?? []
  return segments.some((segment) => {
    if (segment.kind === "tools") return segment.steps.some(waitsForUser)
    return (segment.kind === "approval" || segment.kind === "task_approval") && !segment.decided
  })
}
