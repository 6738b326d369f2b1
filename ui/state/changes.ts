import type { Chat, ChatMessage } from "../../common/records/chat.ts"
import type { WorkspaceState } from "./workspaceState.ts"

// Changes of one record inside the state. Everything else keeps its identity, and so does the record itself when
// nothing in it changes: views and saving notice a new object, nothing else.

type Fields<Record> = Partial<Record> | ((record: Record) => Partial<Record>)

/** The record with these fields. A field given as undefined is removed. */
export function withFields<Record extends object>(record: Record, fields: Partial<Record>): Record {
  const keys = Object.keys(fields) as (keyof Record)[]
  if (keys.every((key) => Object.is(record[key], fields[key]) && key in record === (fields[key] !== undefined))) {
    return record
  }
  const next = { ...record, ...fields }
  for (const key of keys) if (fields[key] === undefined) delete next[key]
  return next
}

/** Nothing changes when the chat does not exist. */
export function changeChat(
  state: Pick<WorkspaceState, "chats">,
  chatId: string,
  fields: Fields<Chat>,
): Pick<WorkspaceState, "chats"> | Record<never, never> {
  const chat = state.chats[chatId]
  if (!chat) return {}
  const next = changedChat(chat, typeof fields === "function" ? fields(chat) : fields)
  return next === chat ? {} : { chats: { ...state.chats, [chatId]: next } }
}

/**
 * The chat with these fields. Of two copies on two computers the later one wins, so a change is always later than what
 * it changes, also while the clock here is behind the one there.
 */
export function changedChat(chat: Chat, fields: Partial<Chat>): Chat {
  const isLate = fields.updatedAt === undefined || fields.updatedAt >= chat.updatedAt
  return withFields(chat, isLate ? fields : { ...fields, updatedAt: chat.updatedAt + 1 })
}

/** The fields of a chat in which one message changes. Nothing changes when the message is gone. */
export function changeMessage(chat: Chat, messageId: string, fields: Fields<ChatMessage>): Partial<Chat> {
  // Turns write at the end of the chat.
  const index = chat.messages.findLastIndex((message) => message.id === messageId)
  const message = chat.messages[index]
  if (!message) return {}
  const next = withFields(message, typeof fields === "function" ? fields(message) : fields)
  return next === message ? {} : { messages: chat.messages.with(index, next) }
}

/** Keeps the list when no element changed. */
export function mapChanged<Element>(
  list: readonly Element[],
  change: (element: Element, index: number) => Element,
): readonly Element[] {
  const next = list.map(change)
  return next.every((element, index) => element === list[index]) ? list : next
}

/** Keeps the record when it lacks the key. */
export function withoutKey<Value>(record: Readonly<Record<string, Value>>, key: string) {
  if (!(key in record)) return record
  const { [key]: _removed, ...rest } = record
  return rest
}
