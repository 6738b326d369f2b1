import { useState } from "react"
import { ChatPane } from "../../chat/ChatPane.tsx"
import { cx, LoadingState, PanelEdge } from "../../kit/index.ts"
import { useAppStore } from "../../state/store.ts"

const CHAT_DOCK_MIN = 320
const CHAT_DOCK_MAX = 760
const ROOM_FOR_DOCUMENT = 400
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
  // In a narrow Library it leaves the larger part to the document, as far as it can.
  const shownWidth = `min(${width}px, max(${CHAT_DOCK_MIN}px, 100cqi - ${ROOM_FOR_DOCUMENT}px), 64cqi)`
  return (
    <aside
      className={cx("doc-chat", { dragged: dragged !== null })}
      inert={!isOpen}
      style={{ width: isOpen ? shownWidth : 0 }}
    >
      <PanelEdge
        width={width}
        hold={hold}
        onDrag={setDragged}
        onChange={(libraryChatWidth) => useAppStore.getState().patchUI({ libraryChatWidth })}
      />
      <div style={{ width: shownWidth }}>
        {chatId ? <ChatPane chatId={chatId} dock onClose={onClose} /> : <LoadingState>Preparing chat…</LoadingState>}
      </div>
    </aside>
  )
}
