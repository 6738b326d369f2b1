import "../chat.css"
import "../cards/cards.css"
import { useLayoutEffect, useMemo, useRef } from "react"
import type { ChatMessage } from "../../../common/records/chat.ts"
import { BrandLogo, PoweredByLine } from "../../shell/brand/Brand.tsx"
import { cx } from "../../shell/kit/index.ts"
import { ErrorBoundary } from "../../shell/root/ErrorBoundary.tsx"
import { useAppStore } from "../../state/store.ts"
import { MessageView } from "./MessageView.tsx"
import { messageAuthor } from "./messageAuthor.ts"
import { ReplyToSelection } from "./ReplyToSelection.tsx"
import { SpokenStatus } from "./SpokenStatus.tsx"
import { ToEndButton } from "./ToEndButton.tsx"
import { useFollowEnd } from "./useFollowEnd.ts"
import { useMessageWindow } from "./useMessageWindow.ts"

interface MessageListProps {
  chatId: string
  /** Pixels that stay free under the last message. */
  bottomPad: number
}

const NO_MESSAGES: readonly ChatMessage[] = []

/** The messages of a chat, from its end. */
export function MessageList({ chatId, bottomPad }: MessageListProps) {
  const messages = useAppStore((state) => state.chats[chatId]?.messages ?? NO_MESSAGES)
  // What the application wrote to the model itself is not part of the conversation.
  const shown = useMemo(
    () => (messages.some(({ protocol }) => protocol) ? messages.filter(({ protocol }) => !protocol) : messages),
    [messages],
  )
  if (shown.length === 0) return <Greeting bottomPad={bottomPad} />
  return <Transcript key={chatId} chatId={chatId} messages={shown} bottomPad={bottomPad} />
}

function Transcript({ chatId, messages, bottomPad }: MessageListProps & { messages: readonly ChatMessage[] }) {
  const scroller = useRef<HTMLElement>(null)
  const column = useRef<HTMLDivElement>(null)
  const isCompact = useAppStore((state) => state.settings.compactToolSteps)
  // It goes to the end first, and then what is seen there gets drawn.
  const goToEnd = useFollowEnd(scroller, column)
  const { first, end, above, below, showEnd } = useMessageWindow(scroller, column, messages)

  const newest = messages.findLast(({ role }) => role === "user")?.id
  const isNewestOwn = useAppStore(({ chats, account }) => {
    const chat = chats[chatId]
    return Boolean(chat && newest && messageAuthor(chat, newest, account).isUser)
  })
  const seen = useRef(newest)
  useLayoutEffect(() => {
    if (seen.current === newest) return
    seen.current = newest
    if (!isNewestOwn) return
    showEnd()
    goToEnd()
  })

  return (
    <>
      <div className="transcript-edge" />
      <section
        ref={scroller}
        className={cx("transcript", { compact: isCompact })}
        style={{ paddingBottom: bottomPad }}
        aria-label="Conversation"
        // biome-ignore lint/a11y/noNoninteractiveTabindex: the keyboard scrolls it
        tabIndex={0}
      >
        <div ref={column}>
          <div className="undrawn" style={{ height: above }} />
          {messages.slice(first, end).map((message) => (
            <div key={message.id} className="message" data-message={message.id}>
              <ErrorBoundary instead={() => <p className="author">This message could not be shown.</p>}>
                <MessageView chatId={chatId} message={message} />
              </ErrorBoundary>
            </div>
          ))}
          <div className="undrawn" style={{ height: below }} />
        </div>
      </section>
      <ReplyToSelection chatId={chatId} transcript={scroller} />
      <ToEndButton
        transcript={scroller}
        column={column}
        bottomPad={bottomPad}
        onPress={() => {
          showEnd()
          goToEnd()
        }}
      />
      <SpokenStatus chatId={chatId} />
    </>
  )
}

function Greeting({ bottomPad }: { bottomPad: number }) {
  return (
    <div className="greeting-room">
      <div className="greeting" style={{ bottom: bottomPad + 40 }}>
        <BrandLogo size={40} />
        <div>
          <p>What shall we work on?</p>
          <PoweredByLine />
        </div>
      </div>
    </div>
  )
}
