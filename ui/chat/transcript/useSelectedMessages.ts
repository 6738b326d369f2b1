import { type RefObject, useEffect, useState } from "react"
import type { ChatMessage } from "../../../common/records/chat.ts"
import type { MessageRange } from "./messageHeights.ts"
import { rowsOf } from "./readingPlaces.ts"

/** The messages from one end of the selection to the other, or the one that was clicked, where one may begin. */
export function useSelectedMessages(
  scroller: RefObject<HTMLElement | null>,
  messages: readonly ChatMessage[],
): MessageRange | undefined {
  const [firstId, setFirstId] = useState<string>()
  const [lastId, setLastId] = useState<string>()
  useEffect(() => {
    const look = () => {
      const selection = document.getSelection()
      const range = selection?.rangeCount ? selection.getRangeAt(0) : undefined
      const rows = scroller.current ? rowsOf(scroller.current).filter((row) => range?.intersectsNode(row)) : []
      setFirstId(rows[0]?.dataset.message)
      setLastId(rows.at(-1)?.dataset.message)
    }
    document.addEventListener("selectionchange", look)
    return () => document.removeEventListener("selectionchange", look)
  }, [scroller])
  if (!firstId) return undefined
  const first = messages.findLastIndex(({ id }) => id === firstId)
  const last = messages.findLastIndex(({ id }) => id === lastId)
  return first < 0 || last < first ? undefined : { first, end: last + 1 }
}
