import type { DocPermissions } from "../../../common/records/automation.ts"

export type DocAccess = "none" | "read" | "edit"

export function accessTo({ readIds, editIds }: DocPermissions, id: string): DocAccess {
  if (editIds.includes(id)) return "edit"
  return readIds.includes(id) ? "read" : "none"
}

export function withAccess({ readIds, editIds }: DocPermissions, id: string, access: DocAccess): DocPermissions {
  const without = (ids: readonly string[], isChosen: boolean) => [
    ...ids.filter((other) => other !== id),
    ...(isChosen ? [id] : []),
  ]
  return { confine: true, readIds: without(readIds, access === "read"), editIds: without(editIds, access === "edit") }
}

export function docPermissionsSummary(value: DocPermissions | undefined): string {
  if (!value?.confine) return "Full access to your cloud documents."
  const { length: edit } = value.editIds
  const { length: read } = value.readIds
  const grants = [edit > 0 && `edit ${edit}`, read > 0 && `read ${read}`].filter(Boolean)
  return grants.length > 0 ? `Limited — can ${grants.join(", ")}.` : "Limited — no documents granted yet."
}
