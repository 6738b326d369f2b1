import { useAppStore } from "../../state/store.ts"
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

/** A new one is empty. One whose entry is gone goes on from the entry that it was filled with. */
export const formWithoutEntry = (key: FormKey): BrainForm =>
  // The key names one form, and only that form writes it.
  (useAppStore.getState().unsaved[key]?.from as BrainForm | undefined) ?? emptyEntry

/** The form of an entry, or of a "new" one. Each account has a brain of its own, and one with each team. */
export const brainKey = (
  { settings, account }: Pick<WorkspaceState, "settings" | "account">,
  entryId: string,
): FormKey => `brain:${account?.id ?? ""}:${settings.brainOrgId ?? ""}:${entryId}`
