import { useRef } from "react"
import { useAppStore } from "../../state/store.ts"
import { awaitsPermission } from "../../state/waitingSteps.ts"

/** Tells those who do not see the transcript how far the answer is. */
export function SpokenStatus({ chatId }: { chatId: string }) {
  const isStreaming = useAppStore((state) => state.streaming[chatId] === true)
  const isWaiting = useAppStore(({ chats, streaming }) => streaming[chatId] === true && awaitsPermission(chats[chatId]))
  const hasWorked = useRef(false)
  hasWorked.current ||= isStreaming
  const status = isWaiting ? "Waiting for your permission" : isStreaming ? "Working" : "Answer finished"
  return (
    <p className="unseen" role="status">
      {hasWorked.current && status}
    </p>
  )
}
