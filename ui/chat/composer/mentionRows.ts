import type { Mention } from "../../../common/records/chat.ts"
import type { McpServerStatus } from "../../../common/records/credentials.ts"
import type { SavedFolder } from "../../../common/records/settings.ts"
import { exactFirst, searchFor } from "../../../common/searchFor.ts"
import { filterConnectors } from "../../models/connectors.ts"

export type MentionRow =
  | { readonly kind: "folder"; readonly mention: Mention }
  | { readonly kind: "chooseFolder" }
  | { readonly kind: "app"; readonly mention: Mention; readonly connected: boolean }

/** Before anything is typed, older folders would push the apps out of sight. */
const FOLDERS_AT_FIRST = 5

/**
 * The rows of the mention menu for what was typed behind the "@": folders, then apps, connected ones first. Without a
 * status no app can be connected here.
 */
export function mentionRows(
  query: string,
  folders: readonly SavedFolder[],
  connectorStatus: Readonly<Record<string, boolean>> | undefined,
  servers: readonly McpServerStatus[] = [],
): readonly MentionRow[] {
  const wanted = query.toLowerCase()
  const isMeant = searchFor(query)
  const recent = folders.filter(({ label, path }) => isMeant(label, path)).toSorted((a, b) => b.lastUsed - a.lastUsed)
  const apps = (connectorStatus ? filterConnectors(query) : []).map((app): MentionRow & { kind: "app" } => ({
    kind: "app",
    mention: { kind: "app", ref: app.id, label: app.name },
    connected:
      app.mode === "mcp"
        ? servers.some(({ name, connected }) => connected && name === app.server.name)
        : connectorStatus?.[app.id] === true,
  }))
  const rows: readonly MentionRow[] = [
    ...(wanted ? recent : recent.slice(0, FOLDERS_AT_FIRST)).map(
      ({ label, path }): MentionRow => ({ kind: "folder", mention: { kind: "folder", ref: path, label } }),
    ),
    ...(["choose", "folder"].some((word) => word.startsWith(wanted)) ? [{ kind: "chooseFolder" } as const] : []),
    ...apps.filter(({ connected }) => connected),
    ...apps.filter(({ connected }) => !connected),
  ]
  return exactFirst(
    rows,
    query,
    (row) => ("mention" in row ? [row.mention.label] : []),
    ({ kind }) => (kind === "app" ? "apps" : "folders"),
  )
}
