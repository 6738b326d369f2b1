import { isTextKind } from "../../../common/fileKinds.ts"
import { sharedWith } from "../../collab/cloudRights.ts"
import { ACCESS_ENDED } from "../../collab/session/problems.ts"
import type { CloudDocBinding } from "../cloud/binding.ts"

/** Whether the viewer can point into the document and have it changed. */
export const isEditable = (kind: string, readOnly: boolean): boolean =>
  !readOnly && (isTextKind(kind) || kind === "docx")

/** What stands in place of the switch between editing and using a document. */
export function editingNote(kind: string, readOnly: boolean): { readonly label: string; readonly title: string } {
  if (kind === "video") {
    return {
      label: "Edit by asking",
      title: "Ask in the chat to change the video — the assistant edits the Remotion source and re-renders it",
    }
  }
  if (readOnly) {
    return {
      label: "View only",
      title: "Shared with you for reading. Ask the AI about it in the chat — it just can’t change it.",
    }
  }
  if (kind === "pdf") {
    return {
      label: "Edit by asking",
      title:
        "Ask in the chat to change the PDF — the assistant can highlight, comment, redact, fill forms and re-order pages",
    }
  }
  return { label: "View only", title: "This file type can be read and asked about, but not edited in place." }
}

/** Whose document it is and who sees it. */
export function sharingNote({ cloudDoc, readOnly, live, problem }: CloudDocBinding): string {
  if (problem === ACCESS_ENDED) return problem
  const { my_role, owner } = cloudDoc
  if (my_role === "owner") {
    const others = sharedWith(cloudDoc)
    return `In the cloud · ${others ? `shared with ${others}` : "nobody else can open it yet"}`
  }
  const right = readOnly
    ? "for reading — your changes can’t be saved"
    : live
      ? "you can edit this together, live"
      : "you can read this here"
  return `Shared by ${owner.name || owner.email} · ${right}`
}
