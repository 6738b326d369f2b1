import { MessageCircleQuestionMark } from "lucide-react"
import type { Chat } from "../../../common/records/chat.ts"
import { useAppStore } from "../../state/store.ts"
import { awaitsAnswer } from "../kit/chatSignature.ts"

export function ChatStatusDot({ chat }: { chat: Chat }) {
  const isStreaming = useAppStore((state) => Boolean(state.streaming[chat.id]))
  if (isStreaming) return <Dot look="warn pulse" means="Generating…" />
  if (awaitsAnswer(chat)) {
    return (
      <i className="asks" title="Waiting for your answer" role="img" aria-label="Waiting for your answer">
        <MessageCircleQuestionMark className="i i12" />
      </i>
    )
  }
  return chat.unread ? <Dot look="ok" means="New response — unread" /> : <Dot means="Read" />
}

export function Dot({ look = "", means }: { look?: string; means: string }) {
  return <i className={`dot ${look}`} title={means} role="img" aria-label={means} />
}
