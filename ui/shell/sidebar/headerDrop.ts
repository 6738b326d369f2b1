import { type DragEvent, useState } from "react"
import type { ChatMoveTarget } from "../../../common/records/workspace.ts"
import { useAppStore } from "../../state/store.ts"

/** What a dragged row carries: the id of its chat or terminal. */
export const CHAT_DRAG = "text/chat"
export const TERMINAL_DRAG = "text/terminal"

/** Lets the header of a project or a group take chats and terminals. */
export function useHeaderDrop(target: ChatMoveTarget) {
  const [isOver, setIsOver] = useState(false)
  return {
    isOver,
    onDragOver: (event: DragEvent) => {
      const { types } = event.dataTransfer
      if (!types.includes(CHAT_DRAG) && !types.includes(TERMINAL_DRAG)) return
      event.preventDefault()
      event.dataTransfer.dropEffect = "move"
      setIsOver(true)
    },
    onDragLeave: () => setIsOver(false),
    onDrop: (event: DragEvent) => {
      setIsOver(false)
      const chatId = event.dataTransfer.getData(CHAT_DRAG)
      const terminalId = event.dataTransfer.getData(TERMINAL_DRAG)
      if (!chatId && !terminalId) return
      event.preventDefault()
      const { requestChatMove, moveTerminalTo } = useAppStore.getState()
      if (chatId) requestChatMove(chatId, target)
      else moveTerminalTo(terminalId, target)
    },
  }
}
