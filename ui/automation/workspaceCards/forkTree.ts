import type { Chat } from "../../../common/records/chat.ts"
import { type ForkTreeRow, forkRows } from "../../state/forkRows.ts"

/** Chats with their forks right below them, oldest first. */
export function flattenForkTree(chats: readonly Chat[]): readonly ForkTreeRow[] {
  return forkRows(chats.toSorted((a, b) => a.createdAt - b.createdAt))
}
