import { isRecord, parseJson, recordOf, textOf } from "../../common/json.ts"
import type { ChatSyncAnswer, ChatSyncChange, ChatSyncOp } from "../../common/records/account.ts"
import type { Database } from "../database.ts"
import { list, wholeNumber } from "../fields.ts"
import type { Call, Route } from "../http.ts"

const longestChat = 64 * 1024 * 1024
const rowsPerAnswer = 100
const charactersPerAnswer = 16 * 1024 * 1024

export const tables = [
  `create table if not exists chats (
    account text not null references accounts on delete cascade,
    id text not null,
    change integer not null,
    updated_at integer not null,
    deleted integer not null,
    payload text not null,
    primary key (account, id)
  );
  create index if not exists chats_by_change on chats (account, change)`,
]

export const routes: readonly Route[] = [["POST", "/v1/chats/sync", syncChats]]

interface ChatRow {
  readonly id: string
  readonly change: number
  readonly updated_at: number
  readonly deleted: number
  readonly payload: string
}

function syncChats({ db, account, body }: Call): ChatSyncAnswer {
  const since = wholeNumber(body, "since_seq")
  const operations = list(body, "ops").map(readOperation)
  const outcomes = operations.map((operation) => ({ id: operation.id, ...apply(db, account.id, operation) }))
  const { rows, hasMore } = changesAfter(db, account.id, since)
  const newer = outcomes.flatMap(({ newer }) => (newer && !rows.some((row) => row.id === newer.id) ? [newer] : []))
  return {
    results: outcomes.map(({ id, status }) => ({ id, status })),
    changes: [...newer, ...rows].map(toChange),
    change_seq: rows.at(-1)?.change ?? highestChange(db, account.id),
    has_more: hasMore,
  }
}

/** Tolerant: one chat that can't be kept must not hold up all others. */
function readOperation(value: unknown): ChatSyncOp {
  const operation = recordOf(value)
  return {
    id: textOf(operation.id),
    title: textOf(operation.title),
    payload: textOf(operation.payload),
    updated_at: Number(operation.updated_at),
    deleted: operation.deleted === true,
  }
}

interface Outcome {
  readonly status: ChatSyncAnswer["results"][number]["status"]
  /** The stored copy, when it is the newer one: without it the caller would offer its own again and again. */
  readonly newer?: ChatRow
}

function apply(db: Database, account: string, operation: ChatSyncOp): Outcome {
  const { id, updated_at, deleted } = operation
  if (!isAcceptable(operation)) return { status: "error" }
  const done = { status: deleted ? "deleted" : "saved" } as const
  const stored = db.one<ChatRow>("select * from chats where account = ? and id = ?", account, id)
  const lead = stored ? updated_at - stored.updated_at || Number(deleted) - stored.deleted : 1
  if (stored && lead < 0) return { status: "stale", newer: stored }
  if (lead > 0) {
    db.run(
      "insert or replace into chats (account, id, change, updated_at, deleted, payload) values (?, ?, ?, ?, ?, ?)",
      ...[account, id, db.nextChange(), updated_at, Number(deleted), deleted ? "" : operation.payload],
    )
  }
  return done
}

function isAcceptable({ id, payload, updated_at, deleted }: ChatSyncOp): boolean {
  if (id.length === 0 || id.length > 64 || !Number.isFinite(updated_at)) return false
  return deleted || (payload.length <= longestChat && isRecord(parseJson(payload)))
}

function changesAfter(db: Database, account: string, since: number): { rows: ChatRow[]; hasMore: boolean } {
  const rows: ChatRow[] = []
  let characters = 0
  for (const row of db.each<ChatRow>(
    "select * from chats where account = ? and change > ? order by change",
    account,
    since,
  )) {
    characters += row.payload.length
    if (rows.length === rowsPerAnswer || (rows.length > 0 && characters > charactersPerAnswer)) {
      return { rows, hasMore: true }
    }
    rows.push(row)
  }
  return { rows, hasMore: false }
}

const highestChange = (db: Database, account: string): number =>
  db.one<{ highest: number | null }>("select max(change) as highest from chats where account = ?", account)?.highest ??
  0

const toChange = ({ id, payload, updated_at, deleted }: ChatRow): ChatSyncChange => ({
  id,
  payload,
  updated_at,
  deleted: deleted === 1,
})
