import { isRecord, recordOf, textOf } from "../../../common/json.ts"
import type { Chat } from "../../../common/records/chat.ts"
import type { ChatSyncCursor, SavedAppState } from "../../../common/records/workspace.ts"
import { withoutKey } from "../changes.ts"
import { withoutRecords } from "../removeChats.ts"
import { isSyncableChat } from "./payload.ts"
import { forgetServerCopies } from "./serverCopies.ts"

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

/** The next account begins from nothing but what it has deleted here before. */
export function emptySync(accountId?: string): void {
  const { accountId: leftId, deleted = {}, deletedBefore = {} } = chatSyncState
  const kept = leftId && Object.keys(deleted).length > 0 ? { ...deletedBefore, [leftId]: deleted } : deletedBefore
  chatSyncState = { ...emptySyncCursor, deletedBefore: kept }
  if (accountId) enterSync(accountId)
  forgetServerCopies()
  era += 1
}

/** From now on the cursor is about this account. */
export function enterSync(accountId: string): void {
  const { deleted, deletedBefore = {} } = chatSyncState
  chatSyncState = {
    ...chatSyncState,
    accountId,
    deleted: { ...deletedBefore[accountId], ...deleted },
    deletedBefore: withoutKey(deletedBefore, accountId),
  }
}

/**
 * The server compares the time of a deletion with that of later edits elsewhere, so it is noted at once. It may have a
 * chat that it has not confirmed: the answer can be lost. One that is shared for this account is on its other computers
 * by another road, but they learn here that the user has deleted it.
 */
export function noteDeletedChat(chat: Chat, now: number, isShared: boolean): void {
  const { pushed, deleted } = chatSyncState
  if (!(chat.id in pushed) && !isSyncableChat(chat) && !isShared) return
  chatSyncState = { ...chatSyncState, deleted: { ...deleted, [chat.id]: Math.max(now, chat.updatedAt) } }
}

function parseSyncCursor(saved: unknown): ChatSyncCursor {
  if (!isRecord(saved)) return emptySyncCursor
  const { cursor, pushed, rejected, deleted, deletedBefore } = saved
  const accountId = textOf(saved.accountId)
  const before = Object.entries(recordOf(deletedBefore)).map(([id, times]) => [id, numbersOf(times)])
  return {
    cursor: typeof cursor === "number" && cursor >= 0 ? cursor : 0,
    pushed: numbersOf(pushed),
    rejected: numbersOf(rejected),
    ...(deleted ? { deleted: numbersOf(deleted) } : {}),
    ...(accountId ? { accountId } : {}),
    ...(before.length > 0 ? { deletedBefore: Object.fromEntries(before) } : {}),
  }
}

/** The saved cursor, as far as the chats that go with it were restored. */
export function restoredSyncCursor({ chatSync, chats, unreadable = [], split }: SavedAppState): ChatSyncCursor {
  const saved = parseSyncCursor(chatSync)
  // Only the record beside the split files tells a deleted chat from a lost one.
  return withoutLostChats(saved, split ? unreadable : Object.keys(saved.pushed).filter((id) => !chats[id]))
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
