import { Film, Reply, X } from "lucide-react"
import { memo } from "react"
import { formatTimecode } from "../../kit/display/timecode.ts"
import { IconButton } from "../../kit/index.ts"
import { useAppStore } from "../../state/store.ts"

/** What the next message refers to: a passage of an answer, a moment of the video beside the chat. */
export const ContextChips = memo(function ContextChips({ chatId }: { chatId: string }) {
  const quote = useAppStore((state) => state.replyQuotes[chatId])
  const mark = useAppStore((state) => state.videoMarks[chatId])
  const clearReplyQuote = useAppStore((state) => state.clearReplyQuote)
  if (!quote && !mark) return null
  return (
    <ul className="queue">
      {quote && (
        <li>
          <Reply className="i i14" />
          <span className="cut" title={quote}>
            {quote}
          </span>
          <IconButton className="small" title="Do not reply to this" onClick={() => clearReplyQuote(chatId)}>
            <X className="i i14" />
          </IconButton>
        </li>
      )}
      {mark && (
        <li title="Your question is sent with this timecode, so the assistant knows which moment you mean">
          <Film className="i i14" />
          <span className="cut">
            <b>{formatTimecode(mark.seconds)}</b>
            {mark.duration ? ` / ${formatTimecode(mark.duration)}` : ""} · asking about this moment
          </span>
        </li>
      )}
    </ul>
  )
})
