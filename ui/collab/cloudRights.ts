import { countOf } from "../../common/countOf.ts"
import type { CollabDocument } from "../../common/records/cloudDocuments.ts"
import { isCoEditable } from "./sharing/shareRoles.ts"

type Shared = Pick<CollabDocument, "doc_kind" | "my_role" | "share_count" | "has_link">

/** Whether the user can edit it together with others. */
export const canEditDoc = ({ doc_kind, my_role }: Pick<Shared, "doc_kind" | "my_role">): boolean =>
  isCoEditable(doc_kind) && my_role !== "viewer"

/** Whom its owner has let into a document. Empty while nobody else can open it. */
export function sharedWith({ share_count, has_link }: Pick<Shared, "share_count" | "has_link">): string {
  const people = share_count > 0 && countOf(share_count, "person", "people")
  return [people, has_link && "whoever has its link"].filter(Boolean).join(" and ")
}

/** Who can do what with a document, in two words. */
export function cloudDocBadge(document: Shared): {
  readonly text: string
  readonly accent: boolean
  readonly title: string
} {
  const { my_role, share_count } = document
  if (my_role === "owner") {
    const others = sharedWith(document)
    if (!others) return { text: "PRIVATE", accent: false, title: "In the cloud, but nobody else can open it" }
    const title = `You gave ${others} access — open Share to see who, and whether they can edit`
    return { text: `SHARED · ${share_count || "LINK"}`, accent: true, title }
  }
  if (canEditDoc(document)) {
    const title = "You can edit this together with everyone else who has it open"
    return { text: "CO-EDIT", accent: true, title }
  }
  const title =
    my_role === "editor"
      ? "You were given edit access, but this file type can only be read in Pelmora"
      : "You can read this document"
  return { text: "VIEW ONLY", accent: false, title }
}
