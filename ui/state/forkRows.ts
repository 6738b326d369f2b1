import type { Chat } from "../../common/records/chat.ts"

export interface ForkTreeRow {
  readonly chat: Chat
  /** 0 for a chat whose parent is not in the list. */
  readonly depth: number
}

type Descent = Pick<Chat, "id" | "parentChatId">

/** Chats with their forks right below them, each level in the order given. */
export function forkRows(chats: readonly Chat[]): readonly ForkTreeRow[] {
  const forks = forksByParent(chats)
  const below = (parent: string | undefined, depth: number) =>
    (forks.get(parent) ?? []).map((chat) => ({ chat, depth })).reverse()
  // Starting at the roots, it never enters a ring of forks.
  const rows: ForkTreeRow[] = []
  const waiting = below(undefined, 0)
  for (let row = waiting.pop(); row; row = waiting.pop()) {
    rows.push(row)
    waiting.push(...below(row.chat.id, row.depth + 1))
  }
  return rows
}

/** The forks of each chat, in the order given. The roots stand under `undefined`. */
export function forksByParent<T extends Descent>(chats: readonly T[]): ReadonlyMap<string | undefined, readonly T[]> {
  const ids = new Set(chats.map(({ id }) => id))
  const forks = new Map<string | undefined, T[]>()
  for (const chat of chats) {
    const parent = drawnParent(chat, ids)
    const siblings = forks.get(parent)
    if (siblings) siblings.push(chat)
    else forks.set(parent, [chat])
  }
  return forks
}

/** The chat that this one was forked from, when it is drawn too. */
export function drawnParent({ id, parentChatId }: Descent, drawn: { has(id: string): boolean }): string | undefined {
  return parentChatId && parentChatId !== id && drawn.has(parentChatId) ? parentChatId : undefined
}
