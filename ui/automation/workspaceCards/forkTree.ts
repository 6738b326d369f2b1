import type { Chat } from "../../../common/records/chat.ts"

export interface ForkTreeRow {
  readonly chat: Chat
  /** 0 for a chat whose parent is not in the list. */
  readonly depth: number
}

/** Chats with their forks right below them, oldest first. */
export function flattenForkTree(chats: readonly Chat[]): readonly ForkTreeRow[] {
  const ids = new Set(chats.map(({ id }) => id))
  const forks = new Map<string | undefined, Chat[]>()
  for (const chat of chats.toSorted((a, b) => a.createdAt - b.createdAt)) {
    const { parentChatId } = chat
    const parent = parentChatId !== chat.id && parentChatId && ids.has(parentChatId) ? parentChatId : undefined
    forks.set(parent, [...(forks.get(parent) ?? []), chat])
  }
  // Starting at the roots, it never enters a ring of forks.
  const below = (parent: string | undefined, depth: number): readonly ForkTreeRow[] =>
    (forks.get(parent) ?? []).flatMap((chat) => [{ chat, depth }, ...below(chat.id, depth + 1)])
  return below(undefined, 0)
}
