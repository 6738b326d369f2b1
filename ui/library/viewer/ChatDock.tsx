import { useState } from "react"
import { ChatPane } from "../../chat/ChatPane.tsx"
import { cx, LoadingState, PanelEdge } from "../../shell/kit/index.ts"
import { useAppStore } from "../../state/store.ts"

const CHAT_DOCK_MIN = 320
const CHAT_DOCK_MAX = 760
const hold = (width: number) => Math.min(CHAT_DOCK_MAX, Math.max(CHAT_DOCK_MIN, Math.round(width)))

interface ChatDockProps {
  /** Undefined until the document's chat is ready. */
  chatId: string | undefined
  isOpen: boolean
  onClose: () => void
}

/** The document's own chat, beside it. */
export function ChatDock({ chatId, isOpen, onClose }: ChatDockProps) {
  const saved = useAppStore((state) => state.ui.libraryChatWidth)
  const [dragged, setDragged] = useState<number | null>(null)
  const width = hold(dragged ?? saved ?? 420)
  return (
    <aside
      className={cx("doc-chat", { dragged: dragged !== null })}
      inert={!isOpen}
      style={{ width: isOpen ? width : 0 }}
    >
      <PanelEdge
        width={width}
        hold={hold}
        onDrag={setDragged}
        onChange={(libraryChatWidth) => useAppStore.getState().patchUI({ libraryChatWidth })}
      />
      <div style={{ width }}>
        {chatId ? <ChatPane chatId={chatId} dock onClose={onClose} /> : <LoadingState>Preparing chat…</LoadingState>}
      </div>
    </aside>
  )
}
