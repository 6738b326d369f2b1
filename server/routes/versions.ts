import type { CollabVersion, FullCollabVersion } from "../../common/records/coediting.ts"
import type { Database } from "../database.ts"
import { openDocument } from "../documents.ts"
import { optionalText, text } from "../fields.ts"
import { type Call, created, type Reply, type Route } from "../http.ts"
import { personById } from "../people.ts"
import { refuse } from "../refusals.ts"
import { saveVersion } from "../versions.ts"

export const routes: readonly Route[] = [
  ["GET", "/v1/collab/documents/:document/versions", listVersions],
  ["GET", "/v1/collab/documents/:document/versions/:version", readVersion],
  ["POST", "/v1/collab/documents/:document/versions", nameVersion],
]

interface VersionRow {
  readonly id: string
  readonly seq: number
  readonly label: string | null
  readonly created_at: number
  readonly created_by: string | null
  readonly contributors: string
  readonly chars: number
}

const fields = "id, seq, label, created_at, created_by, contributors, chars"

const toVersion = (db: Database, version: VersionRow): CollabVersion => ({
  id: version.id,
  seq: version.seq,
  label: version.label,
  created_at: new Date(version.created_at).toISOString(),
  created_by: personById(db, version.created_by),
  chars: version.chars,
  contributors: (JSON.parse(version.contributors) as string[]).map((id) => personById(db, id)),
  named: version.label !== null,
})

function listVersions(call: Call): unknown {
  const { id } = openDocument(call, "viewer")
  const sql = `select ${fields} from document_versions where document = ? order by created_at desc, rowid desc`
  return { versions: call.db.all<VersionRow>(sql, id).map((version) => toVersion(call.db, version)) }
}

function readVersion(call: Call): FullCollabVersion {
  const { id } = openDocument(call, "viewer")
  const version =
    call.db.one<VersionRow & { markdown: string; state: Uint8Array }>(
      "select * from document_versions where document = ? and id = ?",
      id,
      call.params.version!,
    ) ?? refuse(404, "This version is no longer kept.")
  const { markdown, state } = version
  return { ...toVersion(call.db, version), markdown, state_b64: Buffer.from(state).toString("base64") }
}

function nameVersion(call: Call): Reply<CollabVersion> {
  const { db, body } = call
  const id = saveVersion(call, openDocument(call, "editor"), {
    label: optionalText(body, "label", { max: 120 })?.trim() || null,
    text: text(body, "markdown"),
    state: Buffer.from(text(body, "state_b64", { min: 1 }), "base64"),
  })
  return created(toVersion(db, db.one<VersionRow>(`select ${fields} from document_versions where id = ?`, id)!))
}
