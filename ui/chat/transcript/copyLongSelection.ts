import type { ClipboardEvent } from "react"
import type { ChatMessage } from "../../../common/records/chat.ts"
import { copyText } from "./copyText.ts"

/**
 * Answers a copy event when messages that are not drawn just now are selected, as by "select all": then every message
 * from the first to the last one is copied as it was written. `rows` are the children of the list, in their order.
 */
export function copyLongSelection(
  event: ClipboardEvent,
  list: Element,
  rows: readonly (ChatMessage | { readonly id: string; readonly room: number })[],
  messages: readonly ChatMessage[],
): void {
  const selection = document.getSelection()
  const range = selection?.rangeCount ? selection.getRangeAt(0) : undefined
  const isInField = event.target instanceof Element && event.target.closest("input, textarea")
  const selected = rows.flatMap((_, index) => (range?.intersectsNode(list.children[index]!) ? index : []))
  const isUndrawn = (index: number) => "room" in rows[index]! && rows[index].room > 0
  if (isInField || !selected.some(isUndrawn)) return

  const placeOf = (index: number) => messages.findIndex(({ id }) => id === rows[index]?.id)
  const [first, last] = [selected[0]!, selected.at(-1)!]
  const from = isUndrawn(first) ? placeOf(first - 1) + 1 : placeOf(first)
  const end = isUndrawn(last) ? placeOf(last + 1) : placeOf(last) + 1
  const covered = messages.slice(Math.max(from, 0), end > 0 ? end : messages.length)
  const texts = covered.map((message) => copyText(message).trim())
  event.preventDefault()
  event.clipboardData.clearData()
  event.clipboardData.setData("text/plain", texts.filter(Boolean).join("\n\n"))
}
