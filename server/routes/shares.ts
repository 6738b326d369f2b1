import type { CollabDocument, DocShareList, DocumentShare, ShareLink } from "../../common/records/cloudDocuments.ts"
import { accountByEmail, accountById } from "../accounts.ts"
import { newId } from "../database.ts"
import { type DocumentRow, documentById, fullDocument, openDocument, roleOn } from "../documents.ts"
import { flag, oneOf, optionalText, pastedCode, text } from "../fields.ts"
import { type Call, page, type Route } from "../http.ts"
import { peopleAround, personById, toPerson } from "../people.ts"
import { refuse } from "../refusals.ts"

export const routes: readonly Route[] = [
  ["GET", "/v1/collab/people", findPeople],
  ["GET", "/v1/collab/documents/:document/shares", listShares],
  ["POST", "/v1/collab/documents/:document/shares", addShare],
  ["DELETE", "/v1/collab/documents/:document/shares/:person", removeShare],
  ["POST", "/v1/collab/documents/:document/share-link", setLink],
  ["DELETE", "/v1/collab/documents/:document/share-link", disableLink],
  ["POST", "/v1/collab/documents/redeem", redeemLink],
  [
    "GET",
    "/d/:code",
    () => page("A shared document", "Copy this page's address and paste it in Pelmora under Library → Cloud."),
    "open",
  ],
]

const roles = ["editor", "viewer"] as const

function findPeople({ db, account, query }: Call): unknown {
  const wanted = (query.get("q") ?? "").trim().toLowerCase()
  return { people: peopleAround(db, account.id).filter(({ email }) => email.includes(wanted)) }
}

interface ShareRow {
  readonly id: string
  readonly email: string
  readonly role: DocumentShare["role"]
  readonly created_at: number
}

const shareSql = `select accounts.id, email, role, created_at from document_shares join accounts on accounts.id = account
  where document = ?`

const toShare = (share: ShareRow): DocumentShare => ({
  ...toPerson(share),
  role: share.role,
  created_at: new Date(share.created_at).toISOString(),
})

function listShares(call: Call): DocShareList {
  const document = openDocument(call, "viewer")
  const canManage = document.my_role === "owner"
  return {
    owner: toPerson(accountById(call.db, document.owner)!),
    shares: call.db.all<ShareRow>(`${shareSql} order by email`, document.id).map(toShare),
    writers: call.db
      .all<{ account: string }>("select account from document_writers where document = ?", document.id)
      .map(({ account }) => personById(call.db, account)),
    can_manage: canManage,
    link: canManage ? toLink(call, document) : null,
  }
}

function addShare(call: Call): DocumentShare {
  const { db, account, body, now } = call
  const document = openDocument(call, "owner")
  const role = oneOf(body, "role", roles)
  const id = optionalText(body, "user_id") ?? accountByEmail(db, text(body, "email").trim().toLowerCase())?.id ?? ""
  if (id === account.id) refuse(409, "This document is yours already.")
  const isKnown =
    roleOn(db, id, document.id) !== null || peopleAround(db, account.id).some(({ user_id }) => user_id === id)
  if (!isKnown) refuse(403, "You can share with your friends and teammates. Connect under Settings → Friends first.")
  share(call, document.id, id, role, false)
  return toShare(
    db.one<ShareRow>(`${shareSql} and account = ?`, document.id, id) ?? { id, email: "", role, created_at: now },
  )
}

function share({ db, now }: Call, document: string, account: string, role: string, byLink: boolean): void {
  db.run(
    // Who was let in by name too loses access with the team through which that was possible.
    `insert into document_shares (document, account, role, by_link, created_at) values (?, ?, ?, ?, ?)
     on conflict do update set role = excluded.role, by_link = min(by_link, excluded.by_link)`,
    document,
    account,
    role,
    Number(byLink),
    now,
  )
}

function removeShare(call: Call): void {
  const { db, account, params } = call
  const { id } = openDocument(call, params.person === account.id ? "viewer" : "owner")
  db.run("delete from document_shares where document = ? and account = ?", id, params.person!)
}

// ---- links ----

function toLink({ services }: Call, { link_code: code, link_role: role, link_created_at }: DocumentRow): ShareLink {
  if (code === null) return { enabled: false, code: null, url: null, role, created_at: null }
  const created_at = link_created_at === null ? null : new Date(link_created_at).toISOString()
  return { enabled: true, code, url: `${services.base}/d/${code}`, role, created_at }
}

function setLink(call: Call): ShareLink {
  const { db, body, now } = call
  const { id, link_code } = openDocument(call, "owner")
  const kept = flag(body, "rotate") ? null : link_code
  db.update("documents", id, {
    link_role: oneOf(body, "role", roles),
    ...(kept === null && { link_code: newId(), link_created_at: now }),
  })
  return toLink(call, documentById(db, id))
}

function disableLink(call: Call): void {
  call.db.update("documents", openDocument(call, "owner").id, { link_code: null })
}

/** People who may do more already keep their role. */
function redeemLink(call: Call): CollabDocument {
  const { db, account, body } = call
  const code = pastedCode(body, "code")
  const sql = "select id, link_role as role from documents where link_code = ?"
  const found =
    db.one<{ id: string; role: string }>(sql, code) ?? refuse(404, "That link is not valid or has been turned off.")
  const role = roleOn(db, account.id, found.id)
  if (role === null || (role === "viewer" && found.role === "editor"))
    share(call, found.id, account.id, found.role, true)
  return fullDocument(call, found.id)
}
