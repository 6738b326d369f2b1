import { m } from "framer-motion"
import { ArrowUp, GitFork, MessageSquare, Sparkles } from "lucide-react"
import type { KeyboardEvent } from "react"
import type { Chat } from "../../../common/records/chat.ts"
import { Button, IconButton, SectionLabel, Spinner, TextBox } from "../../kit/index.ts"
import { chatSummaryLine } from "../../state/chatText.ts"
import { useAppStore } from "../../state/store.ts"
import { useUnsaved } from "../../state/unsaved/useUnsaved.ts"
import { forkLabel } from "./forkFacts.ts"
import { HighlightMatch } from "./HighlightMatch.tsx"

interface ForkHoverCardProps {
  chatId: string
  /** In the box of the canvas. */
  place: { readonly left: number; readonly top: number; readonly maxHeight: number }
  query: string
  onOpen: (chatId: string) => void
  /** The pointer or the focus is on the card. */
  onStay: () => void
  onLeave: () => void
  onClose: () => void
}

/** What a chat is about, with a way to answer in it from here. */
export function ForkHoverCard({ chatId, place, query, onOpen, onStay, onLeave, onClose }: ForkHoverCardProps) {
  const chat = useAppStore((state) => state.chats[chatId])
  const isSummarizing = useAppStore((state) => state.summarizing[chatId] === true)
  if (!chat) return null
  const { forkChat, summarizeChat, chats } = useAppStore.getState()
  return (
    <m.section
      className="fork-card"
      aria-label={chat.title}
      style={place}
      initial={{ opacity: 0, x: -6 }}
      animate={{ opacity: 1, x: 0 }}
      transition={{ duration: 0.14 }}
      onPointerEnter={onStay}
      onPointerLeave={onLeave}
      onPointerDown={(event) => event.stopPropagation()}
    >
      <h3>
        <HighlightMatch text={chat.title || "New chat"} query={query} />
      </h3>
      <small>{forkLabel(chat, chats)}</small>
      <header>
        <SectionLabel>Summary</SectionLabel>
        <Button
          variant="subtle"
          size="sm"
          title="Summarize this thread with AI"
          disabled={isSummarizing}
          onClick={() => void summarizeChat(chatId)}
        >
          {isSummarizing ? <Spinner /> : <Sparkles className="i i14" />}
          {isSummarizing ? "Summarizing…" : "AI summary"}
        </Button>
      </header>
      <p>{chat.summary || chatSummaryLine(chat)}</p>
      <ReplyField chat={chat} onStay={onStay} onClose={onClose} />
      <footer>
        <Button variant="ghost" size="sm" onClick={() => onOpen(chatId)}>
          <MessageSquare className="i i14" /> Open
        </Button>
        <Button variant="ghost" size="sm" onClick={() => forkChat(chatId, undefined, { activate: true })}>
          <GitFork className="i i14" /> Fork
        </Button>
      </footer>
    </m.section>
  )
}

const NO_REPLY = { text: "" }

/** The pointer slips off the card easily, and the reply waits for it. */
function ReplyField({ chat, onStay, onClose }: { chat: Chat; onStay: () => void; onClose: () => void }) {
  const { form, change, discard } = useUnsaved(`reply:${chat.id}`, NO_REPLY)
  const { text: reply } = form
  const isAnswering = useAppStore((state) => state.streaming[chat.id] === true)
  const send = () => {
    if (reply.trim() && useAppStore.getState().respondFromFork(chat.id, reply)) discard()
  }
  const onKeyDown = (event: KeyboardEvent) => {
    if (event.nativeEvent.isComposing) return
    if (event.key === "Escape") {
      discard()
      onClose()
    } else if (event.key === "Enter" && !event.shiftKey) {
      event.preventDefault()
      send()
    }
  }
  return (
    <label className="field area">
      <TextBox
        className="growing"
        rows={1}
        aria-label="Reply"
        placeholder="Reply from here…  (Enter to send · Esc to dismiss)"
        value={reply}
        onFocus={onStay}
        onChange={({ currentTarget }) => change({ text: currentTarget.value })}
        onKeyDown={onKeyDown}
      />
      <IconButton
        className="small"
        title="Send reply into this thread"
        disabled={!reply.trim() || isAnswering}
        onClick={send}
      >
        <ArrowUp className="i i14" />
      </IconButton>
    </label>
  )
}
