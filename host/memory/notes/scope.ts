import type { NoteRecord } from "./noteRecord.ts"

/** Global notes and those of one project; every note without a scope, and with "global" the global ones alone. */
export const inScope =
  (scope: string | undefined) =>
  (note: NoteRecord): boolean =>
    !scope || note.scope === "global" || note.scope === scope
