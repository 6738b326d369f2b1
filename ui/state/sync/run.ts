import type { ChatSyncAnswer, PartedChatSyncOp } from "../../../common/records/account.ts"
import type { Chat } from "../../../common/records/chat.ts"
import { callServer } from "../../account/callServer.ts"
import { endChat } from "../endChat.ts"
import { nextTask } from "../nextTask.ts"
import { scheduleStateSave } from "../saving/schedule.ts"
import type { GetState, SetState } from "../slice.ts"
import { currentSyncCursor, emptySync, enterSync, setSyncCursor, syncEra } from "./cursor.ts"
import { applyIncomingChats, type IncomingChange } from "./incoming.ts"
import { changedChats, deletionOps, withResults } from "./outgoing.ts"
import { parseSyncedChat, serializeChatForSync } from "./payload.ts"
import { noteServerCopy, noteUnchangedCopies, serverCopyOf } from "./serverCopies.ts"
import { scheduleChatSync } from "./triggers.ts"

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

/**
 * Pulls what changed elsewhere and pushes what changed here, until nothing is left. In this order, since the server keeps
 * one copy of a chat: what it has of others must be in ours before ours takes its place.
 */
async function runRounds(set: SetState, get: GetState, era: number): Promise<void> {
  noteUnchangedCopies(get().chats, currentSyncCursor())
  const before = { cursor: currentSyncCursor().cursor, toSend: countToSend(get) }
  let isUpToDate = false
  for (let round = 0; round < MAX_ROUNDS; round++) {
    const sent = await buildChatSyncOps(get, isUpToDate)
    if (syncEra() !== era) return
    const request = { ops: sent.map(({ op }) => op), since_seq: currentSyncCursor().cursor }
    const answer = await callServer("chatsSync", request)
    const changes = await readChanges(sent, answer)
    // Meanwhile the user may have signed out: what another account's server says counts for nothing.
    if (syncEra() !== era) return
    takeAnswer(set, get, sent, answer, changes)
    scheduleStateSave()
    isUpToDate = !answer.has_more
    if (isUpToDate && countToSend(get) === 0) return
  }
  // The rest of a first sync follows soon, but not what the server does not take.
  if (countToSend(get) < before.toSend || (!isUpToDate && currentSyncCursor().cursor > before.cursor))
    scheduleChatSync()
}

/** A cursor says nothing about the server's copies of another account. */
function followAccount(accountId: string | undefined): void {
  const cursor = currentSyncCursor()
  if (!accountId || cursor.accountId === accountId) return
  if (cursor.accountId) emptySync(accountId)
  else enterSync(accountId)
}

function takeAnswer(
  set: SetState,
  get: GetState,
  sent: readonly Sent[],
  answer: ChatSyncAnswer,
  changes: readonly IncomingChange[],
): void {
  const told = withAnswer(sent, answer)
  const applied = applyIncomingChats(get(), told, changes, serverCopyOf)
  for (const { op, chat } of sent) if (chat && told.pushed[op.id] === op.updated_at) noteServerCopy(chat)
  const { cursor } = applied.cursor
  setSyncCursor({ ...applied.cursor, cursor: Math.max(cursor, Number(answer.change_seq) || 0) })
  for (const id of applied.removedIds) endChat(id)
  if (Object.keys(applied.state).length > 0) set(applied.state)
  for (const { synced } of changes) {
    const here = synced && get().chats[synced.chat.id]
    // The same copy names the project as it is known here.
    if (here) noteServerCopy(here.updatedAt === synced.chat.updatedAt ? here : synced.chat)
  }
}

const withAnswer = (sent: readonly Sent[], { results = [] }: ChatSyncAnswer) =>
  withResults(
    currentSyncCursor(),
    sent.map(({ op }) => op),
    results,
  )

/** An operation, and the chat as it was sent unless that was deleted. */
interface Sent {
  readonly op: PartedChatSyncOp
  readonly chat?: Chat
}

/** The operations of one round: deletions first, then changed chats. */
async function buildChatSyncOps(get: GetState, withChanged: boolean): Promise<readonly Sent[]> {
  const { chats, projects } = get()
  const cursor = currentSyncCursor()
  const deletions = deletionOps(chats, cursor, Date.now()).slice(0, CHAT_SYNC_BATCH)
  const sent: Sent[] = deletions.map((op) => ({ op }))
  if (!withChanged) return sent
  let chars = 0
  const rest = breather()
  for (const chat of changedChats(chats, cursor, answeringChats(get)).slice(0, CHAT_SYNC_BATCH - sent.length)) {
    const payload = await serializeChatForSync(chat, projects, rest)
    const length = payload.reduce((sum, part) => sum + part.length, 0)
    chars += length
    if (chars > MAX_CHARS && chars > length) break
    const op = { id: chat.id, title: chat.title || "", payload, updated_at: chat.updatedAt || 0, deleted: false }
    sent.push({ op, chat })
    await rest()
  }
  return sent
}

function countToSend(get: GetState): number {
  const { chats } = get()
  const cursor = currentSyncCursor()
  return deletionOps(chats, cursor, 0).length + changedChats(chats, cursor, answeringChats(get)).length
}

function answeringChats(get: GetState): ReadonlySet<string> {
  const { streaming } = get()
  return new Set(Object.keys(streaming).filter((id) => streaming[id]))
}

async function readChanges(sent: readonly Sent[], answer: ChatSyncAnswer): Promise<readonly IncomingChange[]> {
  const { pushed } = withAnswer(sent, answer)
  const read: IncomingChange[] = []
  const rest = breather()
  for (const change of answer.changes ?? []) {
    if (!change?.id) continue
    const { id, deleted } = change
    const updated_at = Number(change.updated_at) || 0
    // The server also tells of each chat that it was just sent.
    if (!deleted && pushed[id] === updated_at) continue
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
    return nextTask().then(() => {
      since = performance.now()
    })
  }
}
