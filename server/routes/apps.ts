import { nextRunAt } from "../../common/cloudRoutine.ts"
import { type JsonRecord, parseJson } from "../../common/json.ts"
import type { AppRecord, AppRecords, DocumentApp } from "../../common/records/apps.ts"
import type { ShareRole } from "../../common/records/cloudDocuments.ts"
import type { ModelMessage } from "../../common/records/models.ts"
import { completeWhole } from "../completion.ts"
import { type Database, newId } from "../database.ts"
import { openDocument, roleOn } from "../documents.ts"
import { optionalText, text, textList } from "../fields.ts"
import type { Call, Route } from "../http.ts"
import { SMALL_MODEL } from "../models.ts"
import { refuse } from "../refusals.ts"
import { executeTool } from "./connectors.ts"

/** The part of a shared document that lives here: its records, its questions to a model, its work on a schedule. */
export const tables = [
  `create table if not exists apps (
    id text primary key,
    document text not null unique references documents on delete cascade,
    collections text not null,
    connectors text not null,
    handler text,
    next_run_at integer
  );
  create index if not exists apps_by_time on apps (next_run_at);
  create table if not exists app_records (
    app text not null references apps on delete cascade,
    collection text not null,
    key text not null,
    value text not null,
    updated_at integer not null,
    change integer not null,
    primary key (app, collection, key)
  )`,
]

export const routes: readonly Route[] = [
  ["POST", "/v1/apps", provision],
  ["GET", "/v1/apps/by-doc/:document", (call) => appOfDocument(call, call.params.document!)],
  ["GET", "/v1/apps/:app/data/:collection", listRecords],
  ["GET", "/v1/apps/:app/data/:collection/:key", readRecord],
  ["PUT", "/v1/apps/:app/data/:collection", putRecord],
  ["DELETE", "/v1/apps/:app/data/:collection/:key", deleteRecord],
  ["POST", "/v1/apps/:app/ai", askModel],
  ["POST", "/v1/apps/:app/action", act],
  ["PUT", "/v1/apps/:app/handler", setHandler],
  ["DELETE", "/v1/apps/:app/handler", clearHandler],
]

const longestKey = 400
const recordsPerAnswer = { usual: 100, most: 500 }

export interface AppRow {
  readonly id: string
  readonly document: string
  readonly collections: string
  readonly connectors: string
  readonly handler: string | null
  readonly next_run_at: number | null
}

interface App {
  readonly id: string
  readonly document: string
  readonly collections: readonly string[]
  readonly connectors: readonly string[]
  readonly role: ShareRole
}

function toRecord({ id, document, collections, connectors, role }: App): DocumentApp {
  return { id, document_id: document, enabled: true, collections, connectors, your_role: role }
}

function readApp({ db, account }: Call, row: AppRow | undefined): App {
  const role = row && roleOn(db, account.id, row.document)
  if (!row || !role) return refuse(404, "This document has no app space.")
  const lists = { collections: JSON.parse(row.collections), connectors: JSON.parse(row.connectors) }
  return { id: row.id, document: row.document, ...lists, role }
}

const openApp = (call: Call): App =>
  readApp(call, call.db.one<AppRow>("select * from apps where id = ?", call.params.app!))

function ownApp(call: Call): App {
  const app = openApp(call)
  return app.role === "owner" ? app : refuse(403, "Only the document's owner can do that.")
}

function appOfDocument(call: Call, document: string): DocumentApp {
  const app = readApp(call, call.db.one<AppRow>("select * from apps where document = ?", document))
  const { records } = call.db.one<{ records: number }>(
    "select count(*) as records from app_records where app = ?",
    app.id,
  )!
  return { ...toRecord(app), records }
}

/** A second call replaces both lists and keeps the records. */
function provision(call: Call): DocumentApp {
  const { db, body } = call
  const document = openDocument(call, "owner", text(body, "document_id")).id
  const lists = {
    collections: JSON.stringify(textList(body, "collections")),
    connectors: JSON.stringify(textList(body, "connectors")),
  }
  const known = db.one<AppRow>("select * from apps where document = ?", document)
  if (known) db.update("apps", known.id, lists)
  else db.insert("apps", { id: newId(), document, ...lists })
  return appOfDocument(call, document)
}

// ---- records ----

interface RecordRow {
  readonly key: string
  readonly value: string
  readonly updated_at: number
}

const toAppRecord = ({ key, value, updated_at }: RecordRow): AppRecord => ({
  key,
  value: parseJson(value),
  updated_at: new Date(updated_at).toISOString(),
})

function openCollection(call: Call, writes: boolean): { app: App; collection: string } {
  const app = openApp(call)
  const collection = call.params.collection!
  if (!app.collections.includes(collection)) refuse(400, `This document has no collection called “${collection}”.`)
  if (writes && app.role === "viewer") refuse(403, "You can read this document's records, but not change them.")
  return { app, collection }
}

function listRecords(call: Call): AppRecords {
  const { app, collection } = openCollection(call, false)
  const limit = Math.min(Number(call.query.get("limit")) || recordsPerAnswer.usual, recordsPerAnswer.most)
  const offset = Number(call.query.get("offset")) || 0
  const sql = "select * from app_records where app = ? and collection = ? order by change limit ? offset ?"
  const rows = call.db.all<RecordRow>(sql, app.id, collection, limit + 1, offset)
  return { records: rows.slice(0, limit).map(toAppRecord), more: rows.length > limit }
}

function readRecord(call: Call): AppRecord {
  const { app, collection } = openCollection(call, false)
  return recordWithKey(call.db, app.id, collection, call.params.key!)
}

function recordWithKey(db: Database, app: string, collection: string, key: string): AppRecord {
  const sql = "select * from app_records where app = ? and collection = ? and key = ?"
  // The document gets null for a missing one.
  return toAppRecord(db.one<RecordRow>(sql, app, collection, key) ?? refuse(404, "There is no such record."))
}

function putRecord(call: Call): AppRecord {
  const { app, collection } = openCollection(call, true)
  const key = text(call.body, "key", { min: 1, max: longestKey })
  storeRecord(call.db, app.id, collection, key, call.body.value ?? null, call.now)
  return recordWithKey(call.db, app.id, collection, key)
}

/** The oldest stand first, and a changed record keeps its place. */
export function storeRecord(db: Database, app: string, collection: string, key: string, value: unknown, now: number) {
  db.run(
    `insert into app_records (app, collection, key, value, updated_at, change) values (?, ?, ?, ?, ?, ?)
     on conflict do update set value = excluded.value, updated_at = excluded.updated_at`,
    ...[app, collection, key, JSON.stringify(value), now, db.nextChange()],
  )
}

function deleteRecord(call: Call): void {
  const { app, collection } = openCollection(call, true)
  const sql = "delete from app_records where app = ? and collection = ? and key = ?"
  call.db.run(sql, app.id, collection, call.params.key!)
}

// ---- models, apps, schedules ----

async function askModel(call: Call): Promise<{ readonly text: string }> {
  openApp(call)
  const { body, services, signal } = call
  const messages: ModelMessage[] = [
    { role: "system", content: text(body, "prompt") },
    { role: "user", content: optionalText(body, "input") || "Go ahead." },
  ]
  return { text: await completeWhole(services.models, { model: SMALL_MODEL, messages }, signal) }
}

function act(call: Call): unknown {
  const { connectors } = openApp(call)
  const [connector, tool] = [text(call.body, "connector"), text(call.body, "tool")]
  if (!connectors.includes(connector)) {
    return { ok: false, data: null, error: `This document may not use the app “${connector}”.` }
  }
  const prefix = `app__${connector}__`
  return executeTool(call, tool.startsWith(prefix) ? tool : prefix + tool)
}

function setHandler(call: Call): DocumentApp {
  const app = ownApp(call)
  const { db, body, now } = call
  text(body, "instructions", { min: 1 })
  const handler: JsonRecord = { ...body, trigger_kind: "schedule" }
  const next_run_at = nextRunAt(handler, body.enabled !== false, now)
  db.update("apps", app.id, { handler: JSON.stringify(handler), next_run_at })
  return toRecord(app)
}

function clearHandler(call: Call): void {
  call.db.update("apps", ownApp(call).id, { handler: null, next_run_at: null })
}
