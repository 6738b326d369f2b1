import { FileText, FileType } from "lucide-react"
import type { CollabDocument } from "../../../common/records/cloudDocuments.ts"

export function docKindLabel(kind: string): string {
  return kind === "markdown" ? "Markdown" : kind.toUpperCase() || "DOCUMENT"
}

export const ownerName = ({ owner }: CollabDocument): string => owner.name || owner.email

/** What somebody with whom a document is shared may do with it. */
export const rightOf = ({ my_role }: CollabDocument): string => (my_role === "viewer" ? "read" : "edit")

export function CloudDocIcon({ kind }: { kind: string }) {
  return kind === "markdown" ? <FileText className="i" /> : <FileType className="i" />
}
