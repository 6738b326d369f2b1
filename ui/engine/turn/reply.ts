import type { ChatMessage, MessageSegment } from "../../../common/records/chat.ts"
import { changeChat, changeMessage } from "../../state/changes.ts"
import { useAppStore } from "../../state/store.ts"
import { createTextBatcher, type TextBatcher } from "../textBatcher.ts"

type SegmentsChange = (segments: readonly MessageSegment[]) => readonly MessageSegment[]

/** The message that a turn writes. Whatever changes it lands behind the text that came before. */
export interface Reply extends TextBatcher {
  readonly messageId: string
  readonly segments: () => readonly MessageSegment[]
  readonly addSegment: (segment: MessageSegment) => void
  readonly changeSegments: (change: SegmentsChange) => void
  /** For changes that may come by the hundred, and that nobody waits for. */
  readonly changeSegmentsSoon: (change: SegmentsChange) => void
}

export function openReply(chatId: string, messageId: string): Reply {
  const batcher = createTextBatcher((change) =>
    useAppStore.setState((state) =>
      changeChat(state, chatId, (chat) => {
        const fields = changeMessage(chat, messageId, change)
        return fields.messages ? { ...fields, updatedAt: Date.now() } : {}
      }),
    ),
  )
  const changeSegments: Reply["changeSegments"] = (change) =>
    batcher.update((message) => ({ ...message, segments: change(message.segments) }))
  return {
    ...batcher,
    messageId,
    segments() {
      batcher.flush()
      return messageIn(chatId, messageId)?.segments ?? []
    },
    addSegment: (segment) => changeSegments((segments) => [...segments, segment]),
    changeSegments,
    changeSegmentsSoon: (change) =>
      batcher.updateSoon((message) => ({ ...message, segments: change(message.segments) })),
  }
}

function messageIn(chatId: string, messageId: string): ChatMessage | undefined {
  return useAppStore.getState().chats[chatId]?.messages.findLast(({ id }) => id === messageId)
}
