import { isRecord, textOf } from "../../../common/json.ts"
import type { ChatSyncCursor, SavedAppState } from "../../../common/records/workspace.ts"
import { withoutRecords } from "../removeChats.ts"

const emptySyncCursor: ChatSyncCursor = { cursor: 0, pushed: {}, rejected: {} }

/** Where this page stands with the account's server. Saved with the workspace. */
let chatSyncState = emptySyncCursor
/** Goes up when the cursor is emptied: what a run of before learns after that is void. */
let era = 0

export const currentSyncCursor = (): ChatSyncCursor => chatSyncState
export const syncEra = (): number => era

export function setSyncCursor(cursor: ChatSyncCursor): void {
  chatSyncState = cursor
}

export function emptySync(accountId?: string): void {
  chatSyncState = accountId ? { ...emptySyncCursor, accountId } : emptySyncCursor
  era += 1
}

/** The server compares the time of a deletion with that of later edits elsewhere, so it is noted at once. */
export function noteDeletedChat(chatId: string, now: number): void {
  if (chatId in chatSyncState.pushed)
    chatSyncState = { ...chatSyncState, deleted: { ...chatSyncState.deleted, [chatId]: now } }
}

function parseSyncCursor(saved: unknown): ChatSyncCursor {
  if (!isRecord(saved)) return emptySyncCursor
  const { cursor, pushed, rejected, deleted } = saved
  const accountId = textOf(saved.accountId)
  return {
    cursor: typeof cursor === "number" && cursor >= 0 ? cursor : 0,
    pushed: numbersOf(pushed),
    rejected: numbersOf(rejected),
    ...(deleted ? { deleted: numbersOf(deleted) } : {}),
    ...(accountId ? { accountId } : {}),
  }
}

/** The saved cursor, as far as the chats that go with it were restored. */
export function restoredSyncCursor({ chatSync, chats, unread = [], split }: SavedAppState): ChatSyncCursor {
  const saved = parseSyncCursor(chatSync)
  // Only the record beside the split files tells a deleted chat from a lost one.
  return withoutLostChats(saved, split ? unread : Object.keys(saved.pushed).filter((id) => !chats[id]))
}

/**
 * A chat that could not be read has not been deleted: it is forgotten here, and asking from the start brings the
 * server's copy back.
 */
export function withoutLostChats(cursor: ChatSyncCursor, lostIds: readonly string[]): ChatSyncCursor {
  if (lostIds.length === 0) return cursor
  return { ...cursor, cursor: 0, pushed: withoutRecords(cursor.pushed, new Set(lostIds)) }
}

function numbersOf(record: unknown): Readonly<Record<string, number>> {
  if (!isRecord(record)) return {}
  const entries = Object.entries(record)
  return Object.fromEntries(entries.filter((entry): entry is [string, number] => typeof entry[1] === "number"))
}
