import { CornerDownRight, Undo2 } from "lucide-react"
import { memo } from "react"
import type { QueuedMessage } from "../../../common/records/chat.ts"
import { IconButton } from "../../kit/index.ts"
import { useAppStore } from "../../state/store.ts"

interface QueuedMessagesProps {
  chatId: string
  onTakeBack: (message: QueuedMessage) => void
}

/** What goes out one by one once the chat has answered. After a stop it waits for the user. */
export const QueuedMessages = memo(function QueuedMessages({ chatId, onTakeBack }: QueuedMessagesProps) {
  const queued = useAppStore((state) => state.queued[chatId])
  const isStreaming = useAppStore((state) => state.streaming[chatId] === true)
  if (!queued?.length) return null
  const { dequeueMessage, flushQueue } = useAppStore.getState()
  return (
    <ul className="queue" aria-label="Waiting messages">
      {queued.map((message, index) => (
        <li key={message.id}>
          <CornerDownRight className="i i14" />
          <span className="cut">{describe(message)}</span>
          {index === 0 && !isStreaming && (
            <button type="button" className="text-button" onClick={() => flushQueue(chatId)}>
              Send now
            </button>
          )}
          <IconButton
            className="small"
            title="Take back"
            onClick={() => {
              const taken = dequeueMessage(chatId, message.id)
              if (taken) onTakeBack(taken)
            }}
          >
            <Undo2 className="i i14" />
          </IconButton>
        </li>
      ))}
    </ul>
  )
})

function describe({ text, opts }: QueuedMessage): string {
  const parts = [
    ...(opts?.attachments ?? []).map(({ name }) => name),
    ...(opts?.mentions ?? []).map(({ label }) => label),
  ]
  return text || parts.join(", ")
}
