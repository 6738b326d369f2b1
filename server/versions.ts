import { newId } from "./database.ts"
import type { DocumentRow, Writer } from "./documents.ts"
import type { Snapshot } from "./sharedState.ts"

const unnamedKept = 50

/** Keeps a state of a document in its history, with everybody who edited it since the version before. */
export function saveVersion(
  { db, now, account }: Writer,
  { id: document, seq, contributors }: DocumentRow,
  { label, text, state }: Snapshot & { readonly label: string | null },
): string {
  const id = newId()
  const made = { created_at: now, created_by: account.id, contributors }
  db.insert("document_versions", { id, document, seq, label, ...made, chars: text.length, markdown: text, state })
  db.update("documents", document, { contributors: "[]" })
  db.run(
    `delete from document_versions where document = ? and label is null and id not in (
       select id from document_versions where document = ? and label is null order by created_at desc, rowid desc limit ?)`,
    document,
    document,
    unnamedKept,
  )
  return id
}
