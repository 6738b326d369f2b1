import { type RefObject, useLayoutEffect, useRef } from "react"
import { useAppStore } from "../../state/store.ts"
import type { TreeRow } from "./tree.ts"

/** Towards its end the list fades out. */
const FADE_PX = 32

interface Held {
  readonly key: string
  /** In what is seen of the list. Undefined: it has to come into view yet. */
  readonly topPx?: number
  /** Of the list. Another one is the user's doing, who has looked elsewhere since. */
  readonly scrollTop: number
}

/**
 * Brings into view what the user has made or opened, at first the open chat. Nothing else moves the list. What is folded
 * away is shown by its project.
 */
export function useOpenedRow(
  scroller: RefObject<HTMLElement | null>,
  rows: readonly TreeRow[],
  rowHeightPx: number,
  isFiltered: boolean,
): void {
  const pendingRow = useAppStore((state) => state.ui.pendingRow)
  const held = useRef<Held | null>({ key: `chat:${useAppStore.getState().activeChatId}`, scrollTop: 0 })
  useLayoutEffect(() => {
    const list = scroller.current
    if (!list) return
    if (pendingRow) {
      held.current = { key: pendingRow, scrollTop: list.scrollTop }
      useAppStore.setState(({ ui }) => ({ ui: { ...ui, pendingRow: null } }))
    }
    const { key = "", topPx, scrollTop } = held.current ?? {}
    held.current = null
    const { activeProjectId, comingChatIds } = useAppStore.getState()
    const header = isFiltered ? "" : `project:${activeProjectId}`
    const row = rows.find((one) => one.key === key) ?? rows.find((one) => one.key === header)
    if (!row || scrollTop !== list.scrollTop) return
    const seenAt = topPx ?? placeInView(list, row, rowHeightPx)
    list.scrollTop = row.topPx - seenAt
    // Chats that are still coming would push it away.
    if (comingChatIds.length > 0) held.current = { key, topPx: seenAt, scrollTop: list.scrollTop }
  }, [pendingRow, rows, rowHeightPx, scroller, isFiltered])
}

/** Where it is, if it can be seen or has just been pressed, and else in the middle. */
function placeInView(list: HTMLElement, { key, topPx }: TreeRow, rowHeightPx: number): number {
  const top = topPx - list.scrollTop
  const isSeen = top >= 0 && top + rowHeightPx <= list.clientHeight - FADE_PX
  const isPressed = list.querySelector(`[data-row="${CSS.escape(key)}"]:hover`) !== null
  return isSeen || isPressed ? top : (list.clientHeight - rowHeightPx) / 2
}
