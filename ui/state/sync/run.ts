import type { ChatSyncAnswer, ChatSyncChange, ChatSyncOp } from "../../../common/records/account.ts"
import { callServer } from "../../account/callServer.ts"
import { endChat } from "../endChat.ts"
import { scheduleStateSave } from "../saving/schedule.ts"
import type { GetState, SetState } from "../slice.ts"
import { currentSyncCursor, emptySync, setSyncCursor, syncEra } from "./cursor.ts"
import { applyIncomingChats, type IncomingChange } from "./incoming.ts"
import { changedChats, deletionOps, withResults } from "./outgoing.ts"
import { parseSyncedChat, serializeChatForSync } from "./payload.ts"

const MAX_ROUNDS = 8
const CHAT_SYNC_BATCH = 50
/** Big chats go in smaller batches: the server takes no request without end. */
const MAX_CHARS = 16_000_000
const LONGEST_WORK_MS = 8

let running: { readonly era: number; readonly done: Promise<void> } | undefined

/** Starts a run, or answers the one in flight. Never fails: the next trigger tries again. */
export function syncChats(set: SetState, get: GetState): Promise<void> {
  followAccount(get().account?.id)
  const era = syncEra()
  if (running?.era === era) return running.done
  const done = runRounds(set, get, era)
    .catch(() => undefined)
    .finally(() => {
      if (running?.done === done) running = undefined
    })
  running = { era, done }
  return done
}

/** Pushes what changed here and pulls what changed elsewhere, until nothing is left. */
async function runRounds(set: SetState, get: GetState, era: number): Promise<void> {
  for (let round = 0; round < MAX_ROUNDS; round++) {
    const ops = await buildChatSyncOps(get)
    if (syncEra() !== era) return
    const request = { ops, since_seq: currentSyncCursor().cursor }
    const answer = (await callServer("chatsSync", request)) as ChatSyncAnswer
    const changes = await readChanges(answer.changes ?? [])
    // Meanwhile the user may have signed out: what another account's server says counts for nothing.
    if (syncEra() !== era) return
    takeAnswer(set, get, ops, answer, changes)
    scheduleStateSave()
    if (!answer.has_more && (ops.length === 0 || !hasMoreToSend(get))) return
  }
}

/** A cursor says nothing about the server's copies of another account. */
function followAccount(accountId: string | undefined): void {
  const cursor = currentSyncCursor()
  if (!accountId || cursor.accountId === accountId) return
  if (cursor.accountId) emptySync(accountId)
  else setSyncCursor({ ...cursor, accountId })
}

function takeAnswer(
  set: SetState,
  get: GetState,
  ops: readonly ChatSyncOp[],
  answer: ChatSyncAnswer,
  changes: readonly IncomingChange[],
): void {
  const told = withResults(currentSyncCursor(), ops, answer.results ?? [])
  const applied = applyIncomingChats(get(), told, changes)
  const { cursor } = applied.cursor
  setSyncCursor({ ...applied.cursor, cursor: Math.max(cursor, Number(answer.change_seq) || 0) })
  for (const id of applied.removedIds) endChat(id)
  if (Object.keys(applied.state).length > 0) set(applied.state)
}

/** The operations of one round: deletions first, then changed chats. */
async function buildChatSyncOps(get: GetState): Promise<readonly ChatSyncOp[]> {
  const { chats, projects } = get()
  const cursor = currentSyncCursor()
  const ops = deletionOps(chats, cursor, Date.now()).slice(0, CHAT_SYNC_BATCH)
  const changed = changedChats(chats, cursor, answeringChats(get)).slice(0, CHAT_SYNC_BATCH - ops.length)
  const upserts: ChatSyncOp[] = []
  let chars = 0
  const rest = breather()
  for (const chat of changed) {
    const payload = serializeChatForSync(chat, projects)
    chars += payload.length
    if (chars > MAX_CHARS && upserts.length > 0) break
    upserts.push({ id: chat.id, title: chat.title || "", payload, updated_at: chat.updatedAt || 0, deleted: false })
    await rest()
  }
  return [...ops, ...upserts]
}

function hasMoreToSend(get: GetState): boolean {
  const { chats } = get()
  const cursor = currentSyncCursor()
  return deletionOps(chats, cursor, 0).length > 0 || changedChats(chats, cursor, answeringChats(get)).length > 0
}

function answeringChats(get: GetState): ReadonlySet<string> {
  const { streaming } = get()
  return new Set(Object.keys(streaming).filter((id) => streaming[id]))
}

async function readChanges(changes: readonly ChatSyncChange[]): Promise<readonly IncomingChange[]> {
  const read: IncomingChange[] = []
  const rest = breather()
  for (const change of changes) {
    if (!change?.id) continue
    const { id, deleted } = change
    const updated_at = Number(change.updated_at) || 0
    const synced = deleted ? undefined : parseSyncedChat(id, change.payload, Date.now())
    read.push({ id, updated_at, deleted: Boolean(deleted), ...(synced ? { synced } : {}) })
    await rest()
  }
  return read
}

/** Lets the page draw between the chats: a first sync reads and writes thousands of messages. */
function breather(): () => Promise<void> | undefined {
  let since = performance.now()
  return () => {
    if (performance.now() - since < LONGEST_WORK_MS) return undefined
    return new Promise((resolve) =>
      setTimeout(() => {
        since = performance.now()
        resolve()
      }),
    )
  }
}
