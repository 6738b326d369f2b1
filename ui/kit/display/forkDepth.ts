import type { Chat } from "../../../common/records/chat.ts"

export interface ForkPlace {
  /** How many chats it descends from. */
  readonly depth: number
  readonly parentTitle?: string
}

export function forkDepthAndParent(chat: Chat, chats: Readonly<Record<string, Chat>>): ForkPlace {
  const passed = new Set<string>()
  let current = chat
  let parentTitle: string | undefined
  for (;;) {
    const parent = current.parentChatId ? chats[current.parentChatId] : undefined
    // Two chats that name each other as parent must not loop.
    if (!parent || passed.has(current.id)) break
    passed.add(current.id)
    parentTitle ??= parent.title
    current = parent
  }
  return parentTitle === undefined ? { depth: 0 } : { depth: passed.size, parentTitle }
}
