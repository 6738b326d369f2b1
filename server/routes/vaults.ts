import { type JsonRecord, listOf, recordOf, textOf } from "../../common/json.ts"
import { type Database, newId } from "../database.ts"
import { list, optionalText, text, wholeNumber } from "../fields.ts"
import { type Call, created, type Route } from "../http.ts"
import { refuse } from "../refusals.ts"
import { isActiveMember, workspaceOf } from "../teams.ts"

/** Memory vaults as the applications mirror them: whole, note by note, each known by its name in any case. */
export const tables = [
  `create table if not exists vaults (
    id text primary key,
    account text references accounts on delete cascade,
    team text references teams on delete cascade,
    slug text not null,
    name text not null,
    created_at integer not null
  );
  create index if not exists vaults_by_account on vaults (account);
  create index if not exists vaults_by_team on vaults (team);
  create table if not exists vault_notes (
    id text primary key,
    vault text not null references vaults on delete cascade,
    key text not null,
    name text not null,
    fields text not null,
    revision integer not null,
    change integer not null,
    deleted integer not null default 0
  );
  create unique index if not exists vault_notes_by_key on vault_notes (vault, key) where not deleted;
  create index if not exists vault_notes_by_change on vault_notes (vault, change)`,
]

export const routes: readonly Route[] = [
  ["POST", "/v1/memory/vaults", openVault],
  ["POST", "/v1/memory/vaults/:vault/sync", syncVault],
]

const notesPerAnswer = 200
const longestCopyName = 120

interface Vault {
  readonly id: string
  readonly account: string | null
  readonly team: string | null
  readonly slug: string
  readonly name: string
  readonly created_at: number
}

const toVault = ({ id, team, slug, name, created_at }: Vault) => ({
  id,
  org_id: team,
  slug,
  name,
  created_at: new Date(created_at).toISOString(),
})

/** A workspace that has a vault of this name already answers that one. */
function openVault(call: Call): unknown {
  const { db, body, now } = call
  const workspace = workspaceOf(call, optionalText(body, "org_id"))
  const slug = text(body, "slug", { min: 1, max: 80 })
  const sql = "select * from vaults where account is ? and team is ? and slug = ?"
  const known = db.one<Vault>(sql, workspace.account, workspace.team, slug)
  if (known) return toVault(known)
  const vault = { id: newId(), ...workspace, slug, name: text(body, "name"), created_at: now }
  db.insert("vaults", vault)
  return created(toVault(vault))
}

function vaultOf({ db, account, params }: Call): Vault {
  const vault = db.one<Vault>("select * from vaults where id = ?", params.vault!)
  const isOpen = vault && (vault.team ? isActiveMember(db, account.id, vault.team) : vault.account === account.id)
  return isOpen ? vault : refuse(404, "This vault is no longer available.")
}

interface NoteRow {
  readonly id: string
  readonly vault: string
  readonly key: string
  readonly name: string
  /** Everything that a note says beside its name, as JSON text. */
  readonly fields: string
  readonly revision: number
  readonly change: number
  readonly deleted: number
}

interface Outcome {
  readonly name: string
  readonly status: "created" | "updated" | "deleted" | "conflict" | "error"
  readonly error?: string
  readonly conflict_copy?: string
}

function syncVault(call: Call): unknown {
  const { db, body, now } = call
  const { id } = vaultOf(call)
  const since = wholeNumber(body, "since_seq")
  const results = list(body, "ops").map((operation) => apply(db, id, recordOf(operation), now))
  const sql = "select * from vault_notes where vault = ? and change > ? order by change limit ?"
  const notes = db.all<NoteRow>(sql, id, since, notesPerAnswer + 1)
  const page = notes.slice(0, notesPerAnswer)
  const hasMore = notes.length > page.length
  return {
    results,
    changes: page.map((note) => ({
      id: note.id,
      name: note.name,
      ...(JSON.parse(note.fields) as object),
      revision: note.revision,
      deleted: note.deleted === 1,
    })),
    change_seq: hasMore ? page.at(-1)!.change : db.lastChange(),
    has_more: hasMore,
  }
}

const keyOf = (name: string): string => name.trim().toLowerCase()

const liveNote = (db: Database, vault: string, name: string): NoteRow | undefined =>
  db.one<NoteRow>("select * from vault_notes where vault = ? and key = ? and not deleted", vault, keyOf(name))

/** Tolerant: one note that can't be kept must not hold up all others. */
function apply(db: Database, vault: string, operation: JsonRecord, now: number): Outcome {
  const name = textOf(operation.name).trim()
  if (name === "" || name.length > 255) {
    return { name, status: "error", error: "A note's name needs 1 to 255 characters." }
  }
  const base = operation.base_revision ?? null
  const note = liveNote(db, vault, name)
  if (operation.op === "delete") return remove(db, note, name, base)
  const fields = readFields(operation)
  if (!note) {
    add(db, vault, name, fields)
    return { name, status: "created" }
  }
  const said = JSON.stringify(fields)
  const isSame = said === note.fields && name === note.name
  const stored = JSON.parse(note.fields) as { readonly content: string }
  // Two devices that link to one vault know no revision yet: without a copy one of their two notes would be lost.
  const isLost = !isSame && base !== note.revision && stored.content !== fields.content
  const copy = isLost ? freeCopyName(db, vault, note.name, now) : null
  if (copy) add(db, vault, copy, stored)
  const revision = note.revision + Number(!isSame)
  db.update("vault_notes", note.id, { name, fields: said, revision, change: db.nextChange() })
  return { name, status: "updated", ...(copy && { conflict_copy: copy }) }
}

/** The refused note gets a new number too, so that the caller learns what it says now. */
function remove(db: Database, note: NoteRow | undefined, name: string, base: unknown): Outcome {
  if (!note) return { name, status: "deleted" }
  const isKnown = base === note.revision
  db.update("vault_notes", note.id, { change: db.nextChange(), deleted: Number(isKnown) })
  if (isKnown) return { name, status: "deleted" }
  return { name, status: "conflict", error: "This note was changed on another device." }
}

/** It counts on from a deleted note of its name. Else a device that only knows that one would seem to know this one. */
function add(db: Database, vault: string, name: string, fields: object): void {
  const sql = "select max(revision) as revision from vault_notes where vault = ? and key = ?"
  const before = db.one<{ revision: number | null }>(sql, vault, keyOf(name))?.revision ?? 0
  const made = { id: newId(), vault, key: keyOf(name), name, fields: JSON.stringify(fields) }
  db.insert("vault_notes", { ...made, revision: before + 1, change: db.nextChange() })
}

function freeCopyName(db: Database, vault: string, name: string, now: number): string {
  const date = new Date(now).toISOString().slice(0, 10)
  for (let number = 1; ; number++) {
    const ending = ` (copy ${date}${number === 1 ? "" : ` ${number}`})`
    const beginning = name.slice(0, longestCopyName - ending.length).replace(/[\ud800-\udbff]$/, "")
    const copy = beginning.trimEnd() + ending
    if (!liveNote(db, vault, copy)) return copy
  }
}

const readFields = (operation: JsonRecord) => ({
  content: textOf(operation.content),
  type: textOf(operation.type),
  scope: textOf(operation.scope),
  scope_name: textOf(operation.scope_name) || null,
  tags: listOf(operation.tags).map(textOf),
  pinned: operation.pinned === true,
  source_chat_id: textOf(operation.source_chat_id) || null,
  artifact_id: textOf(operation.artifact_id) || null,
})
