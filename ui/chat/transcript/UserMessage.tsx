import { useMemo, useState } from "react"
import type { ChatMessage } from "../../../common/records/chat.ts"
import { isDockedChat } from "../../state/forkChat.ts"
import { useAppStore } from "../../state/store.ts"
import { messageKey } from "../../state/unsaved/unsaved.ts"
import { useUnsaved } from "../../state/unsaved/useUnsaved.ts"
import { AttachmentView, hasPreview } from "./AttachmentView.tsx"
import { MessageActions } from "./MessageActions.tsx"
import { MessageEditor } from "./MessageEditor.tsx"
import { SaidText } from "./SaidText.tsx"
import { ContextChip, MentionChip } from "./SentChips.tsx"

interface UserMessageProps {
  chatId: string
  message: ChatMessage
  /** False: another participant of a shared chat wrote it. */
  isUser: boolean
}

export function UserMessage({ chatId, message, isUser }: UserMessageProps) {
  const [isOpened, setIsOpened] = useState(false)
  const { segments, attachments = [], mentions = [] } = message
  const pictures = attachments.filter(hasPreview)
  const files = attachments.filter((attachment) => !hasPreview(attachment))
  const text = segments.flatMap((segment) => (segment.kind === "text" ? [segment.text] : [])).join("\n")
  const stored = useMemo(() => ({ text }), [text])
  const { form, isEdited, change, discard } = useUnsaved(messageKey(chatId, message.id), stored)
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
  if (isOpened || isEdited) {
    const close = () => {
      setIsOpened(false)
      discard()
    }
    const send = (changed: string) => {
      close()
      useAppStore.getState().editAndFork(chatId, message.id, changed)
    }
    return (
      <article className="said" aria-label={isUser ? "You" : "Message"}>
        <MessageEditor
          draft={form.text}
          takesFocus={isOpened}
          onChange={(changed) => change({ text: changed })}
          onSend={send}
          onCancel={close}
          forks={!isDockedChat(useAppStore.getState().chats[chatId])}
        >
          {context}
          {sentBeside}
        </MessageEditor>
      </article>
    )
  }
  return (
    <article className="said" aria-label={isUser ? "You" : "Message"}>
      <div className="bubble">
        {context}
        {text && <SaidText text={text} />}
        {sentBeside}
      </div>
      <MessageActions chatId={chatId} message={message} onEdit={() => setIsOpened(true)} />
    </article>
  )
}
