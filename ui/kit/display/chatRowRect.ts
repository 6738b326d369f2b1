/** Where the sidebar shows the chat, in window pixels; null when it does not. */
export function chatRowRect(chatId: string): DOMRect | null {
  const row = document.querySelector(`[data-chat-id="${CSS.escape(chatId)}"]`)
  return row?.getBoundingClientRect() ?? null
}
