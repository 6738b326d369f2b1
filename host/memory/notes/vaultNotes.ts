import type { NoteRecord } from "./noteRecord.ts"
import type { VaultPlace } from "./vaultFolder.ts"

/** Notes of one vault, pinned ones first, then the newest. */
export interface VaultNotes {
  readonly vault: VaultPlace
  readonly notes: readonly NoteRecord[]
}

/** Of thousands, `concat` copies them far faster than `flatMap`. */
export function allNotes(vaults: readonly VaultNotes[]): readonly NoteRecord[] {
  const none: readonly NoteRecord[] = []
  return none.concat(...vaults.map(({ notes }) => notes))
}

/** The vault that a note found among them is in. Names tell nothing: two vaults may have notes of the same one. */
export const vaultOf = (note: NoteRecord, vaults: readonly VaultNotes[]): VaultPlace =>
  vaults.find(({ notes }) => notes.includes(note))!.vault
