import type { CollabDocument } from "../../../common/records/cloudDocuments.ts"
import type { LibraryEntry } from "../../../common/records/library.ts"
import { mirrorOf } from "../../state/cloud/cloudMirrors.ts"

/** What the user has on the account's server, and what lies on this computer alone. */
export type OwnDocument =
  | { readonly kept: "cloud"; readonly document: CollabDocument }
  | { readonly kept: "here"; readonly entry: LibraryEntry }

/** All documents of the user, once each, those that were changed last first. */
export function ownDocuments(
  cloudDocs: readonly CollabDocument[],
  library: readonly LibraryEntry[],
  ui: { readonly cloudMirrors: Readonly<Record<string, string>>; readonly mirrorOnlyDocIds: readonly string[] },
): readonly OwnDocument[] {
  const copies = new Set(cloudDocs.map((document) => mirrorOf(document, ui.cloudMirrors, library)))
  const here = library.filter(({ id }) => !copies.has(id) && !ui.mirrorOnlyDocIds.includes(id))
  return [
    ...cloudDocs.map((document): OwnDocument => ({ kept: "cloud", document })),
    ...here.map((entry): OwnDocument => ({ kept: "here", entry })),
  ].sort((a, b) => changedAt(b) - changedAt(a))
}

export const titleOf = (own: OwnDocument): string => (own.kept === "cloud" ? own.document : own.entry).title

const changedAt = (own: OwnDocument): number =>
  own.kept === "cloud" ? Date.parse(own.document.updated_at) || 0 : (own.entry.updatedAt ?? own.entry.createdAt)
