import type { KeyboardEvent } from "react"

/** Whether a press in a message box sends. Shift+Enter always begins a new line. */
export function isSendKey(event: KeyboardEvent, sendOnEnter: boolean): boolean {
  if (event.key !== "Enter" || event.shiftKey || event.nativeEvent.isComposing) return false
  return sendOnEnter || event.ctrlKey || event.metaKey
}
