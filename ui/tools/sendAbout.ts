import type { ContextItem } from "../../common/records/chat.ts"
import { useAppStore } from "../state/store.ts"
import { hideKeys } from "./hideKeys.ts"

/** Sends a message with what it is about. A document may hold saved keys, which stay out of the chat. */
export async function sendAbout(item: ContextItem, message: string, chatId: string): Promise<void> {
  const [label, text] = await Promise.all([hideKeys(item.label), hideKeys(item.text)])
  useAppStore.getState().sendMessage(message, chatId, { context: [{ ...item, label, text }] })
}
