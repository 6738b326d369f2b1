import { useState } from "react"
import type { ChatMessage } from "../../../common/records/chat.ts"
import { isDockedChat } from "../../state/forkChat.ts"
import { useAppStore } from "../../state/store.ts"
import { AttachmentView, hasPreview } from "./AttachmentView.tsx"
import { MessageActions } from "./MessageActions.tsx"
import { MessageEditor } from "./MessageEditor.tsx"
import { SaidText } from "./SaidText.tsx"
import { ContextChip, MentionChip } from "./SentChips.tsx"
import { useKeptState } from "./useKeptState.ts"

interface UserMessageProps {
  chatId: string
  message: ChatMessage
  /** False: another participant of a shared chat wrote it. */
  isUser: boolean
}

export function UserMessage({ chatId, message, isUser }: UserMessageProps) {
  const [draft, setDraft] = useKeptState<string | null>(message, "draft", null)
  const [wasPressed, setWasPressed] = useState(false)
  const { segments, attachments = [], mentions = [] } = message
  const pictures = attachments.filter(hasPreview)
  const files = attachments.filter((attachment) => !hasPreview(attachment))
  const text = segments.flatMap((segment) => (segment.kind === "text" ? [segment.text] : [])).join("\n")
  const context = segments.map((segment, index) =>
    // biome-ignore lint/suspicious/noArrayIndexKey: what was sent does not change
    segment.kind === "context" ? <ContextChip key={index} item={segment} /> : null,
  )
  const sentBeside = (
    <>
      {pictures.length > 0 && (
        <div className="files">
          {pictures.map((attachment) => (
            <AttachmentView key={attachment.id} attachment={attachment} isOwn={isUser} />
          ))}
        </div>
      )}
      {files.length + mentions.length > 0 && (
        <div className="files">
          {files.map((attachment) => (
            <AttachmentView key={attachment.id} attachment={attachment} isOwn={isUser} />
          ))}
          {mentions.map((mention) => (
            <MentionChip key={`${mention.kind} ${mention.ref}`} mention={mention} />
          ))}
        </div>
      )}
    </>
  )
  if (draft !== null) {
    const send = (changed: string) => {
      setDraft(null)
      useAppStore.getState().editAndFork(chatId, message.id, changed)
    }
    return (
      <article className="said" aria-label={isUser ? "You" : "Message"}>
        <MessageEditor
          draft={draft}
          takesFocus={wasPressed}
          onChange={setDraft}
          onSend={send}
          onCancel={() => setDraft(null)}
          forks={!isDockedChat(useAppStore.getState().chats[chatId])}
        >
          {context}
          {sentBeside}
        </MessageEditor>
      </article>
    )
  }
  const edit = () => {
    setWasPressed(true)
    setDraft(text)
  }
  return (
    <article className="said" aria-label={isUser ? "You" : "Message"}>
      <div className="bubble">
        {context}
        {text && <SaidText text={text} />}
        {sentBeside}
      </div>
      <MessageActions chatId={chatId} message={message} onEdit={edit} />
    </article>
  )
}
