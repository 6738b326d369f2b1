import type { DocumentShare } from "../../../common/records/cloudDocuments.ts"
import type { SelectOption } from "../../kit/index.ts"

type Role = DocumentShare["role"]

export const shareRoleLabels: Readonly<Record<Role, string>> = { editor: "Can edit", viewer: "Can view" }

/** The kinds of document that several people can edit at once. */
export const isCoEditable = (docKind: string): boolean => docKind === "markdown" || docKind === "html"

export function shareRoleOptions(docKind: string): readonly SelectOption<Role>[] {
  const canEdit = isCoEditable(docKind)
  return [
    {
      value: "editor",
      label: shareRoleLabels.editor,
      hint: canEdit ? "Edit it together, live" : "Not available for this file type",
      disabled: !canEdit,
    },
    { value: "viewer", label: shareRoleLabels.viewer, hint: "Read only" },
  ]
}
