import type { Chat } from "../../../common/records/chat.ts"
import { type ForkTreeRow, forkRows } from "../../state/forkRows.ts"

/** Chats with their forks right below them, of each level the last changed first. */
export function chatFamilies(chats: readonly Chat[]): readonly ForkTreeRow[] {
  const listed = chats.filter(({ archived, isAssistant, libraryDocId }) => !archived && !isAssistant && !libraryDocId)
  return forkRows(listed.toSorted((a, b) => b.updatedAt - a.updatedAt))
}
