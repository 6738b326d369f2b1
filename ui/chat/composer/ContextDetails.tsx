import { memo, useState } from "react"
import { Spinner } from "../../kit/index.ts"
import { useAppStore } from "../../state/store.ts"

const compactNumber = (number: number) => number.toLocaleString("en", { notation: "compact", maximumFractionDigits: 1 })

/** How full the model's context is after the last answer. */
export const ContextDetails = memo(function ContextDetails({ chatId }: { chatId: string }) {
  const stats = useAppStore((state) => state.chats[chatId]?.claudeStats)
  const showsSpeed = useAppStore((state) => state.settings.showGenerationSpeed)
  const isStreaming = useAppStore((state) => state.streaming[chatId] === true)
  // A command-line agent keeps the conversation itself, and would not notice.
  const canCompact = useAppStore((state) => !state.chats[chatId]?.engine)
  const [isCompacting, setIsCompacting] = useState(false)
  const isBegun = useAppStore((state) => Boolean(state.chats[chatId]?.messages.length))
  // The first answer keeps the room free, or its text would move when it ends.
  if (!stats?.contextWindow) return isBegun ? <div className="context-line" /> : null

  const percent = Math.min(100, Math.round((stats.contextTokens / stats.contextWindow) * 100))
  const speed = showsSpeed && stats.lastTokensPerSecond ? Math.round(stats.lastTokensPerSecond) : 0
  const compact = async () => {
    setIsCompacting(true)
    try {
      await useAppStore.getState().compactChat(chatId)
    } finally {
      setIsCompacting(false)
    }
  }
  return (
    <div className="context-line">
      <span className="meter">
        <i style={{ width: `${percent}%` }} />
      </span>
      <span className="cut">
        {percent}% of {compactNumber(stats.contextWindow)} used
        {speed > 0 && <> · {speed} tokens/s</>}
      </span>
      <i className="grow" />
      {canCompact && (
        <button type="button" disabled={isStreaming || isCompacting} onClick={() => void compact()}>
          {isCompacting && <Spinner />}
          Compact now
        </button>
      )}
    </div>
  )
})
