import { listOf, recordOf } from "../json.ts"
import type { ChatSyncAnswer, ChatSyncChange } from "../records/account.ts"
import { post, type ServerRequest } from "./request.ts"

/**
 * A long chat would hold up the page, so its text comes from there in parts. The server tells of each chat that it was
 * just sent, and such a text does not go back to the page.
 */
export function chatsSync(body: object = {}): ServerRequest<ChatSyncAnswer> {
  const { ops, ...request } = recordOf(body)
  const joined = new Map<unknown, string>()
  const whole = listOf(ops).map((op) => {
    const { id, payload } = recordOf(op)
    if (!Array.isArray(payload)) return op
    joined.set(id, payload.join(""))
    return { ...recordOf(op), payload: joined.get(id) }
  })
  const withoutOwn = (change: ChatSyncChange): ChatSyncChange =>
    change.payload && change.payload === joined.get(change.id) ? { ...change, payload: "" } : change
  return {
    ...post("/v1/chats/sync", { ...request, ops: whole }),
    read: (answer) => {
      // As every answer it is what the request declares.
      const sent = answer as ChatSyncAnswer
      return { ...sent, changes: sent.changes.map(withoutOwn) }
    },
  }
}
