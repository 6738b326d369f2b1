import type { SuggestedTask } from "../../../common/records/chat.ts"
import { Button, cx } from "../../kit/index.ts"
import { useAppStore } from "../../state/store.ts"
import type { CardProps } from "./index.ts"

/** Work that the agent noticed on the way. Each task can be started in a chat of its own. */
export function TasksCard({ chatId, message, segment: { tasks }, enabled }: CardProps<"tasks">) {
  const isOpen = tasks.some(({ status }) => status !== "dismissed")
  return (
    <div className={cx("tasks", isOpen ? "card" : "told")}>
      {tasks.map((task) => (
        <div key={task.id}>
          <span>
            <b>{task.title}</b>
            <small>{taskNote(task)}</small>
          </span>
          <TaskButtons chatId={chatId} messageId={message.id} task={task} enabled={enabled} />
        </div>
      ))}
    </div>
  )
}

function taskNote({ status, tldr }: SuggestedTask): string | undefined {
  if (status === "pending") return tldr
  return status === "started" ? "Started" : "Dismissed"
}

interface TaskButtonsProps {
  chatId: string
  messageId: string
  task: SuggestedTask
  enabled: boolean
}

function TaskButtons({ chatId, messageId, task: { id, status, spawnedChatId }, enabled }: TaskButtonsProps) {
  const exists = useAppStore((state) => Boolean(spawnedChatId && state.chats[spawnedChatId]))
  const { startTaskSuggestion, dismissTaskSuggestion, selectChat, setNav } = useAppStore.getState()
  if (status === "started" && spawnedChatId && exists) {
    const open = () => {
      selectChat(spawnedChatId)
      setNav("sessions")
    }
    return (
      <Button variant="subtle" size="sm" onClick={open}>
        Open chat
      </Button>
    )
  }
  if (status !== "pending" || !enabled) return null
  return (
    <div>
      <Button variant="subtle" size="sm" onClick={() => dismissTaskSuggestion(chatId, messageId, id)}>
        Dismiss
      </Button>
      <Button variant="ghost" size="sm" onClick={() => startTaskSuggestion(chatId, messageId, id)}>
        Start
      </Button>
    </div>
  )
}
