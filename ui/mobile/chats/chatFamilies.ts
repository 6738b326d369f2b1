import type { Chat } from "../../../common/records/chat.ts"

export interface FamilyRow {
  readonly chat: Chat
  /** 0 for the head of a family. */
  readonly depth: number
}

/** Chats with their forks right below them, of each level the last changed first. */
export function chatFamilies(chats: readonly Chat[]): readonly FamilyRow[] {
  const listed = chats
    .filter(({ archived, isAssistant, libraryDocId }) => !archived && !isAssistant && !libraryDocId)
    .toSorted((a, b) => b.updatedAt - a.updatedAt)
  const ids = new Set(listed.map(({ id }) => id))
  const forks = new Map<string, Chat[]>()
  for (const chat of listed) {
    const { id, parentChatId = "" } = chat
    const parent = parentChatId !== id && ids.has(parentChatId) ? parentChatId : ""
    const siblings = forks.get(parent)
    if (siblings) siblings.push(chat)
    else forks.set(parent, [chat])
  }
  // Starting at the heads, it never enters a ring of forks.
  const rows: FamilyRow[] = []
  const waiting = (forks.get("") ?? []).map((chat) => ({ chat, depth: 0 })).reverse()
  for (let row = waiting.pop(); row; row = waiting.pop()) {
    rows.push(row)
    const depth = row.depth + 1
    waiting.push(...(forks.get(row.chat.id) ?? []).map((chat) => ({ chat, depth })).reverse())
  }
  return rows
}
