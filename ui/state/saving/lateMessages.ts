import type { Chat } from "../../../common/records/chat.ts"
import type { ReadChats } from "../../../common/records/workspace.ts"
import { getBridge } from "../../bridge.ts"
import { quietly } from "../quietly.ts"
import { normalizeLoadedChats } from "./repairChats.ts"

// A start shows one chat and the names of all others. Their messages come once the window is drawn. Nobody else has to
// know: whoever looks at a chat earlier gets its messages at once, while the page stands still for a moment.

const lateFields = ["messages", "artifacts"] as const

/** The chat, which came without its messages. */
export function withLateMessages(chat: Chat): Chat {
  const late = { ...chat }
  for (const field of lateFields) {
    const get = () => {
      const read = getBridge()?.appState?.chatsNow?.([late.id]) ?? {}
      // As an empty chat it would take the place of the full one with the next change.
      if (!(late.id in read)) throw new Error(`The chat "${late.title}" could not be read.`)
      complete([late], read)
      return late[field]
    }
    Object.defineProperty(late, field, { configurable: true, enumerable: true, get })
  }
  return late
}

/** Whether the chat's messages have not come yet. Looking at them would bring them. */
export function hasLateMessages(chat: Chat): boolean {
  return Object.getOwnPropertyDescriptor(chat, "messages")?.get !== undefined
}

/** Brings all messages that have not come yet, in pieces between which the page can draw. */
export async function bringLateMessages(chats: readonly Chat[]): Promise<void> {
  for (let late = chats.filter(hasLateMessages); late.length > 0; late = late.filter(hasLateMessages)) {
    const read = await quietly(getBridge()?.appState?.chats?.(late.map(({ id }) => id)))
    // They still come when somebody looks.
    if (!read || Object.keys(read).length === 0) return
    complete(
      late.filter(({ id }) => id in read),
      read,
    )
  }
}

function complete(chats: readonly Chat[], read: ReadChats): void {
  const repaired = normalizeLoadedChats(read)
  for (const chat of chats) {
    for (const field of lateFields) {
      // What is gone or was damaged leaves an empty chat.
      const value = repaired[chat.id]?.[field] ?? []
      Object.defineProperty(chat, field, { configurable: true, enumerable: true, writable: true, value })
    }
  }
}
