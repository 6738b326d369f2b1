import { fitsKind, isFileKind } from "../common/fileKinds.ts"
import { withUnixLineEnds } from "../common/lineEnds.ts"
import { mergeTexts } from "../common/mergeTexts.ts"
import type { CollabDocument, ShareRole } from "../common/records/cloudDocuments.ts"
import { FILE_STAYS } from "../common/tools/cloudFiles.ts"
import { type Database, newId } from "./database.ts"
import type { Call } from "./http.ts"
import { toPerson } from "./people.ts"
import type { Presence } from "./presence.ts"
import { refuse } from "./refusals.ts"
import { editText, isTextEdit, textOf } from "./sharedState.ts"
import { saveVersion } from "./versions.ts"

export const documentTables = `
  create table if not exists documents (
    id text primary key,
    owner text not null references accounts on delete cascade,
    kind text not null,
    local_id text,
    title text not null,
    description text not null,
    doc_kind text not null,
    meta_json text,
    source text,
    created_at integer not null,
    updated_at integer not null,
    change integer not null,
    writer text not null,
    link_code text unique,
    link_role text not null default 'viewer',
    link_created_at integer,
    seq integer not null default 0,
    state_seq integer not null default 0,
    contributors text not null default '[]',
    content text not null,
    state blob,
    unique (owner, kind, local_id)
  );
  create table if not exists document_shares (
    document text not null references documents on delete cascade,
    account text not null references accounts on delete cascade,
    role text not null,
    by_link integer not null,
    created_at integer not null,
    primary key (document, account)
  );
  create index if not exists document_shares_by_account on document_shares (account);
  create table if not exists document_updates (
    document text not null references documents on delete cascade,
    seq integer not null,
    client_id text not null,
    bytes blob not null,
    primary key (document, seq)
  ) without rowid;
  create table if not exists document_versions (
    id text primary key,
    document text not null references documents on delete cascade,
    seq integer not null,
    label text,
    created_at integer not null,
    created_by text references accounts on delete set null,
    contributors text not null,
    chars integer not null,
    markdown text not null,
    state blob not null
  );
  create index if not exists document_versions_by_document on document_versions (document, created_at);
  create table if not exists document_writers (
    document text not null references documents on delete cascade,
    account text not null,
    primary key (document, account)
  ) without rowid`

/** Without the text and the co-editing state, which may be big. */
export interface DocumentRow extends Omit<DocumentInput, "content"> {
  readonly id: string
  readonly owner: string
  readonly created_at: number
  readonly updated_at: number
  readonly link_code: string | null
  readonly link_role: "editor" | "viewer"
  readonly link_created_at: number | null
  readonly seq: number
  readonly state_seq: number
  readonly contributors: string
}

interface ListedRow extends DocumentRow {
  readonly owner_email: string
  readonly role: ShareRole
  readonly share_count: number
  readonly chars: number
  readonly ready: number
}

const fields = `documents.id, owner, kind, local_id, title, description, doc_kind, meta_json, source,
  documents.created_at, updated_at, link_code, link_role, link_created_at, seq, state_seq, contributors`

const listed = `select ${fields}, owner.email as owner_email, length(content) as chars, state is not null as ready,
    iif(owner = caller.id, 'owner', own.role) as role,
    (select count(*) from document_shares where document = documents.id) as share_count
  from documents
  join accounts caller on caller.id = ?
  join accounts owner on owner.id = documents.owner
  left join document_shares own on own.document = documents.id and own.account = caller.id
  where (owner = caller.id or own.role is not null)`

/** Who reads. */
export interface Reader {
  readonly db: Database
  readonly account: { readonly id: string }
  readonly services: { readonly presence: Presence }
}

/** The documents that an account owns or was given, the latest first. `condition` speaks of them by their columns. */
export function listDocuments(
  { db, services, account }: Reader,
  condition: string,
  ...values: string[]
): CollabDocument[] {
  return db
    .all<ListedRow>(`${listed} and ${condition} order by updated_at desc, documents.rowid desc`, account.id, ...values)
    .map((row) => ({
      id: row.id,
      kind: row.kind,
      local_id: row.local_id,
      title: row.title,
      description: row.description,
      doc_kind: row.doc_kind,
      meta_json: row.meta_json,
      owner: toPerson({ id: row.owner, email: row.owner_email }),
      my_role: row.role,
      share_count: row.share_count,
      has_link: row.role === "owner" && row.link_code !== null,
      source: row.source,
      content_chars: row.chars,
      collab_ready: row.ready === 1,
      has_typed_text: row.seq > row.state_seq,
      active_editors: [
        ...new Map(
          services.presence
            .at(row.id)
            .filter((copy) => copy.mayEdit && copy.account.id !== account.id)
            .map((copy) => [copy.account.id, toPerson(copy.account)]),
        ).values(),
      ],
      created_at: new Date(row.created_at).toISOString(),
      updated_at: new Date(row.updated_at).toISOString(),
    }))
}

/** A document's text as it stands now. The column holds it only up to the last compaction. */
export function contentOf(db: Database, id: string): string {
  const { seq, state_seq, doc_kind } = documentById(db, id)
  const updates = seq > state_seq && doc_kind !== "chat" ? storedUpdates(db, id) : null
  return updates ? textOf(updates) : announcedContent(db, id)
}

/** The text of which lists and other computers were last told. */
export function announcedContent(db: Database, id: string): string {
  const sql = "select content, doc_kind from documents where id = ?"
  const { content, doc_kind } = db.one<{ content: string; doc_kind: string }>(sql, id)!
  return sharedForm(doc_kind, content)
}

/** Editors count every line end as one character, and so must the text that they share. Files stay as they are. */
const sharedForm = (docKind: string, content: string): string =>
  isFileKind(docKind) ? content : withUnixLineEnds(content)

/** Two vaults may have notes of the same name, which only their vaults tell apart. */
export const vaultOf = ({ kind, description }: CollabDocument): { readonly vault?: string } =>
  kind === "memory" && description ? { vault: description } : {}

/** Others may share a document that is called like one's own. */
export const sharerOf = ({ my_role, owner }: CollabDocument): { readonly shared_by?: string } =>
  my_role === "owner" ? {} : { shared_by: owner.email }

export function fullDocument(call: Reader, id: string): CollabDocument & { readonly content: string } {
  const [document] = listDocuments(call, "documents.id = ?", id)
  return { ...(document ?? refuse(404, unavailable)), content: contentOf(call.db, id) }
}

export const documentById = (db: Database, id: string): DocumentRow =>
  db.one<DocumentRow>(`select ${fields} from documents where id = ?`, id)!

// ---- rights ----

// The history screen takes the words "not found" for a server that keeps none.
const unavailable = "This document is no longer available."

/** Null: for this account the document does not exist. */
export function roleOn(db: Database, account: string, document: string): ShareRole | null {
  if (db.one("select 1 from documents where id = ? and owner = ?", document, account)) return "owner"
  const sql = "select role from document_shares where document = ? and account = ?"
  return db.one<{ role: ShareRole }>(sql, document, account)?.role ?? null
}

/** The document of the path, or the one named, refused unless the caller may do what is asked. */
export function openDocument(
  { db, account, params }: Call,
  least: ShareRole,
  id = params.document!,
): DocumentRow & { my_role: ShareRole } {
  const role = roleOn(db, account.id, id) ?? refuse(404, unavailable)
  if (least === "owner" && role !== "owner") refuse(403, "Only the document's owner can do that.")
  if (least === "editor" && role === "viewer") refuse(403, "You can read this document, but not change it.")
  return { ...documentById(db, id), my_role: role }
}

// ---- writing ----

export interface DocumentInput {
  readonly kind: CollabDocument["kind"]
  readonly local_id: string | null
  readonly title: string
  readonly description: string
  readonly doc_kind: string
  readonly meta_json: string | null
  readonly content: string
  readonly source: "automation" | null
}

/** Who writes, and from which sign-in: its own changes are not sent back to it. */
export interface Writer {
  readonly db: Database
  readonly now: number
  readonly account: { readonly id: string }
  readonly session: string
}

export function addDocument({ db, now, account, session }: Writer, input: DocumentInput): string {
  const id = newId()
  const content = sharedForm(input.doc_kind, input.content)
  const times = { created_at: now, updated_at: now, change: db.nextChange() }
  db.insert("documents", { id, owner: account.id, ...input, content, ...times, writer: session })
  return id
}

/**
 * Changes a document from outside its editors. Open copies receive a new text like any other edit. `madeFrom` is the text
 * that the new one was made from: what others have written since stays.
 */
export function changeDocument(
  writer: Writer,
  id: string,
  change: Partial<DocumentInput>,
  madeFrom?: string | null,
): void {
  const { db } = writer
  const before = documentById(db, id)
  const kind = change.doc_kind ?? before.doc_kind
  if (change.content !== undefined && isFileKind(kind) && !fitsKind(kind, change.content)) refuse(400, FILE_STAYS)
  const content = isFileKind(before.doc_kind)
    ? newTextOf(change.content, contentOf(db, id))
    : newTextOf(change.content && withUnixLineEnds(change.content), contentOf(db, id), madeFrom)
  const isTextTaken = content !== undefined && editSharedText(writer, before, content)
  const { title, description, doc_kind, meta_json, source } = { ...before, ...change }
  const isNewer = isTextTaken || title !== before.title || description !== before.description
  if (!isNewer && doc_kind === before.doc_kind && meta_json === before.meta_json) return
  db.update("documents", id, { title, description, doc_kind, meta_json, source, ...(isTextTaken && { content }) })
  noteChange(writer, id, isNewer)
}

/** Undefined: the text stays as it is. */
function newTextOf(wanted: string | undefined, now: string, madeFrom: string | null = null): string | undefined {
  if (wanted === undefined) return undefined
  const text = madeFrom === null ? wanted : mergeTexts(madeFrom, now, wanted)
  return text === now ? undefined : text
}

/** `isNewer`: title, description or text changed, which moves the document up in the lists. */
export function noteChange({ db, now, session }: Writer, id: string, isNewer: boolean): void {
  db.update("documents", id, { change: db.nextChange(), writer: session, ...(isNewer && { updated_at: now }) })
}

/** False: the text has to stay, because the messages of a shared chat belong to those who wrote them. */
function editSharedText(writer: Writer, document: DocumentRow, text: string): boolean {
  const updates = storedUpdates(writer.db, document.id)
  if (!updates) {
    noteWriter(writer, document.id)
    return true
  }
  if (document.doc_kind === "chat") return false
  const edit = editText(updates, text)
  if (edit) {
    saveVersion(writer, document, { label: null, ...edit.before })
    appendUpdates(writer, document.id, "server", [edit.update])
  }
  return true
}

/** The whole co-editing state in its pieces; null before co-editing began. */
export function storedUpdates(db: Database, document: string): Uint8Array[] | null {
  const { state } = db.one<{ state: Uint8Array | null }>("select state from documents where id = ?", document)!
  if (!state) return null
  const sql = "select bytes from document_updates where document = ? order by seq"
  return [state, ...db.all<{ bytes: Uint8Array }>(sql, document).map(({ bytes }) => bytes)]
}

/** Numbers the updates and notes who has changed the text. Answers the document's highest number. */
export function appendUpdates(
  writer: Writer,
  document: string,
  client_id: string,
  updates: readonly Uint8Array[],
): number {
  const { db } = writer
  const { seq: last } = documentById(db, document)
  updates.forEach((bytes, i) => {
    db.insert("document_updates", { document, seq: last + 1 + i, client_id, bytes })
  })
  const seq = last + updates.length
  if (updates.length > 0) db.update("documents", document, { seq })
  if (updates.some(isTextEdit)) noteWriter(writer, document)
  return seq
}

/** For the next version, and for good: versions are dropped in time, and people leave. */
export function noteWriter({ db, account }: Writer, document: string): void {
  const people = new Set([...(JSON.parse(documentById(db, document).contributors) as string[]), account.id])
  db.update("documents", document, { contributors: JSON.stringify([...people]) })
  db.run("insert or ignore into document_writers (document, account) values (?, ?)", document, account.id)
}
