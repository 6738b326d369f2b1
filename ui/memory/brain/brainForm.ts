import type { FormKey } from "../../state/unsaved/unsaved.ts"
import type { WorkspaceState } from "../../state/workspaceState.ts"
import type { BrainEntry, BrainKind } from "../../tools/brainEntries.ts"

/** What of an entry can be written and chosen. */
export interface BrainForm {
  readonly title: string
  readonly kind: BrainKind
  /** With commas between them. */
  readonly tags: string
  readonly content: string
}

const emptyEntry: BrainForm = { title: "", kind: "procedure", tags: "", content: "" }

export const brainForm = (entry: BrainEntry | null | undefined): BrainForm =>
  entry ? { title: entry.title, kind: entry.kind, tags: entry.tags.join(", "), content: entry.content } : emptyEntry

/** The form of an entry, or of a "new" one. Each team and each account has a brain of its own. */
export const brainKey = (
  { settings, account }: Pick<WorkspaceState, "settings" | "account">,
  entryId: string,
): FormKey => `brain:${settings.brainOrgId ?? account?.id ?? ""}:${entryId}`
