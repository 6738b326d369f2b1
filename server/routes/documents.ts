import { parseJson, recordOf, textOf } from "../../common/json.ts"
import type {
  AgentDocument,
  CloudChanges,
  CollabDocument,
  CollabDocuments,
  FullAgentDocument,
  OwnCollabDocuments,
} from "../../common/records/cloudDocuments.ts"
import { refuseForeignItems } from "../checkAuthors.ts"
import {
  addDocument,
  changeDocument,
  contentOf,
  documentTables,
  fullDocument,
  listDocuments,
  openDocument,
  sharerOf,
  vaultOf,
} from "../documents.ts"
import { type Body, oneOf, optionalText, text } from "../fields.ts"
import { type Call, created, type Reply, type Route } from "../http.ts"
import { refuse } from "../refusals.ts"
import { documentsLostAt } from "../salvage.ts"

export const tables = [documentTables]

const isChat = "kind = 'chat'"
const isNoChat = "kind <> 'chat'"

export const routes: readonly Route[] = [
  ["POST", "/v1/cloud/documents", publish],
  ["GET", "/v1/cloud/documents", listOwn],
  ["DELETE", "/v1/cloud/documents/:document", deleteDocument],
  ["GET", "/v1/cloud/changes", changes],
  ["GET", "/v1/collab/documents/:document", (call) => fullDocument(call, call.params.document!)],
  [
    "GET",
    "/v1/collab/my-documents",
    (call): OwnCollabDocuments => ({
      documents: listDocuments(call, `${isNoChat} and owner = caller.id`),
      lost_at: documentsLostAt(call.db, call.now),
    }),
  ],
  [
    "GET",
    "/v1/collab/shared-with-me",
    (call): CollabDocuments => ({ documents: listDocuments(call, `${isNoChat} and owner <> caller.id`) }),
  ],
  ["GET", "/v1/collab/chats", (call): CollabDocuments => ({ documents: listDocuments(call, isChat) })],
  ["GET", "/v1/automations/documents", (call) => ({ documents: listDocuments(call, isNoChat).map(toAgentDocument) })],
  ["GET", "/v1/automations/documents/:document", (call) => agentDocument(call, call.params.document!)],
  ["POST", "/v1/automations/documents", createForAgent],
  ["PATCH", "/v1/automations/documents/:document", updateForAgent],
]

// ---- copies of what the account keeps on its computers ----

/** One document for each local one: sending it again changes it. */
function publish(call: Call): CollabDocument {
  const { db, account, body } = call
  const kind = oneOf(body, "kind", ["library", "memory", "chat", "automation"])
  const local_id = text(body, "local_id", { min: 1, max: 400 })
  const input = {
    title: text(body, "title"),
    content: text(body, "content"),
    doc_kind: text(body, "doc_kind"),
    ...sent(body, "description", ""),
    ...sent(body, "meta_json", null),
  }
  if ((kind === "chat") !== (input.doc_kind === "chat")) refuse(400, "Only a chat can be shared as a chat.")
  if (kind === "chat") refuseForeignItems(input.content, account)
  const sql = "select id from documents where owner = ? and kind = ? and local_id = ?"
  const known = db.one<{ id: string }>(sql, account.id, kind, local_id)
  if (known) changeDocument(call, known.id, input, optionalText(body, "made_from"))
  const id =
    known?.id ?? addDocument(call, { kind, local_id, description: "", meta_json: null, source: null, ...input })
  return fullDocument(call, id)
}

/** The field, when it was sent at all. */
const sent = <Name extends string, Empty extends string | null>(body: Body, field: Name, empty: Empty) =>
  (field in body ? { [field]: optionalText(body, field) ?? empty } : {}) as { [N in Name]?: string | Empty }

function listOwn(call: Call): CollabDocuments {
  const kind = call.query.get("kind")
  const condition = "owner = caller.id"
  return { documents: kind ? listDocuments(call, `${condition} and kind = ?`, kind) : listDocuments(call, condition) }
}

function deleteDocument(call: Call): void {
  call.db.run("delete from documents where id = ?", openDocument(call, "owner").id)
}

function changes(call: Call): CloudChanges {
  const { db, session, query } = call
  const since = /^c(\d+)$/.exec(query.get("since") ?? "")?.[1] ?? "0"
  const documents = listDocuments(
    call,
    // What this sign-in wrote last it has: sent back, it would replace newer edits.
    "owner = caller.id and kind in ('library', 'memory') and change > cast(? as integer) and writer <> ?",
    since,
    session,
  )
  return {
    documents: documents.map((document) => ({ ...document, content: contentOf(db, document.id) })),
    server_time: `c${db.lastChange()}`,
  }
}

// ---- the documents as the agent's tools see them ----

const toAgentDocument = (document: CollabDocument): AgentDocument => ({
  id: document.id,
  title: document.title,
  ...vaultOf(document),
  ...vaultIdOf(document),
  ...sharerOf(document),
  format: document.doc_kind,
  updated_at: document.updated_at,
})

/** The applications show an agent only notes of the vaults that it may use. Other people's vaults are not theirs. */
function vaultIdOf({ kind, meta_json, my_role }: CollabDocument): { readonly vault_id?: string } {
  const id = kind === "memory" && my_role === "owner" ? textOf(recordOf(parseJson(meta_json ?? "")).vault) : ""
  return id ? { vault_id: id } : {}
}

function agentDocument(call: Call, id: string): FullAgentDocument {
  const document = fullDocument(call, id)
  return { ...toAgentDocument(document), content: document.content }
}

function createForAgent(call: Call): Reply<FullAgentDocument> {
  const { body } = call
  const id = addDocument(call, {
    kind: "automation",
    local_id: null,
    title: text(body, "title", { min: 1 }),
    description: "",
    doc_kind: optionalText(body, "format") || "markdown",
    meta_json: null,
    content: text(body, "content"),
    source: null,
  })
  return created(agentDocument(call, id))
}

function updateForAgent(call: Call): FullAgentDocument {
  const { id, doc_kind } = openDocument(call, "editor")
  if (doc_kind === "chat") refuse(400, "This is a shared chat, not a document.")
  const { body } = call
  const title = optionalText(body, "title", { min: 1 })
  const content = optionalText(body, "content")
  const change = { ...(title !== null && { title }), ...(content !== null && { content }) }
  changeDocument(call, id, change, optionalText(body, "made_from"))
  return agentDocument(call, id)
}
