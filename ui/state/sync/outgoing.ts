import type { ChatSyncAnswer, ChatSyncOp, PartedChatSyncOp } from "../../../common/records/account.ts"
import type { Chat } from "../../../common/records/chat.ts"
import type { ChatSyncCursor } from "../../../common/records/workspace.ts"
import { withoutKey } from "../changes.ts"
import { isSyncableChat } from "./payload.ts"

type Chats = Readonly<Record<string, Chat>>

/** The chats that were deleted here since the server last took them. */
export function deletionOps(
  chats: Chats,
  { pushed, deleted = {} }: ChatSyncCursor,
  now: number,
): readonly ChatSyncOp[] {
  return [...new Set([...Object.keys(pushed), ...Object.keys(deleted)])]
    .filter((id) => !chats[id])
    .map((id) => {
      // Never before the copy that was deleted, whatever the clock says.
      const updated_at = Math.max(deleted[id] ?? now, pushed[id] ?? 0)
      return { id, title: "", payload: "", updated_at, deleted: true }
    })
}

/** The chats whose copy here is, by its `updatedAt`, neither the one that the server took nor the one that it refused. */
export function changedChats(chats: Chats, { pushed, rejected }: ChatSyncCursor, leftOut: ReadonlySet<string>) {
  return Object.values(chats).filter((chat) => {
    const time = chat.updatedAt || 0
    return isSyncableChat(chat) && !leftOut.has(chat.id) && time !== pushed[chat.id] && time !== rejected[chat.id]
  })
}

/** What the server's answer to the operations says about its copies. */
export function withResults(
  cursor: ChatSyncCursor,
  ops: readonly PartedChatSyncOp[],
  results: ChatSyncAnswer["results"],
): ChatSyncCursor {
  let { pushed, rejected, deleted = {} } = cursor
  for (const { id, status } of results) {
    const op = ops.find((sent) => sent.id === id)
    if (!op) continue
    if (status === "saved") {
      pushed = { ...pushed, [id]: op.updated_at }
      rejected = withoutKey(rejected, id)
    } else if (status === "deleted") {
      pushed = withoutKey(pushed, id)
    } else if (status === "error") {
      rejected = { ...rejected, [id]: op.updated_at }
    }
    // A deletion that came too late is answered with the newer copy.
    if (op.deleted) deleted = withoutKey(deleted, id)
  }
  return { ...cursor, pushed, rejected, deleted }
}
