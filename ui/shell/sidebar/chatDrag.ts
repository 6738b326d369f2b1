import { type DragEvent, useState } from "react"
import type { ChatMoveTarget } from "../../../common/records/workspace.ts"
import { useAppStore } from "../../state/store.ts"
import { CHAT_DRAG } from "./headerDrop.ts"

/** The chat whose row is being dragged. A drag tells its content only when it ends. */
export let draggedChatId: string | null = null

type DropEdge = "top" | "bottom"

/** Lets the row of a chat be dragged, and take other chats above or below itself. */
export function useChatDrag(chatId: string, place: ChatMoveTarget, isAllowed: boolean) {
  const [edge, setEdge] = useState<DropEdge | null>(null)
  const takes = (event: DragEvent) =>
    !useAppStore.getState().linkingFrom && event.dataTransfer.types.includes(CHAT_DRAG)
  return {
    edge,
    draggable: isAllowed,
    onDragStart: (event: DragEvent) => {
      draggedChatId = chatId
      event.dataTransfer.setData(CHAT_DRAG, chatId)
      event.dataTransfer.effectAllowed = "move"
    },
    onDragEnd: () => {
      draggedChatId = null
      setEdge(null)
    },
    onDragOver: (event: DragEvent) => {
      if (!takes(event)) return
      event.preventDefault()
      event.stopPropagation()
      event.dataTransfer.dropEffect = "move"
      const { top, height } = event.currentTarget.getBoundingClientRect()
      setEdge(draggedChatId === chatId ? null : event.clientY < top + height / 2 ? "top" : "bottom")
    },
    onDragLeave: () => setEdge(null),
    onDrop: (event: DragEvent) => {
      setEdge(null)
      const dropped = event.dataTransfer.getData(CHAT_DRAG)
      if (!dropped || !takes(event)) return
      event.preventDefault()
      event.stopPropagation()
      const position = edge === "bottom" ? "after" : "before"
      if (dropped !== chatId)
        useAppStore.getState().requestChatMove(dropped, { ...place, targetChatId: chatId, position })
    },
  }
}
