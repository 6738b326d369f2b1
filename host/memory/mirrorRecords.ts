/** What this computer and the server last agreed a note to be. */
export interface ShadowEntry {
  /** As the server gave it. */
  readonly name: string
  /** What it is called here, where the name may be taken or not be allowed. Earlier versions did not keep it. */
  readonly here?: string
  readonly revision: number
  /** Fingerprint of what was then on disk; see `noteHash`. */
  readonly hash: string
}

/** By the server's id of the note. */
export type Shadow = Readonly<Record<string, ShadowEntry>>

/** A note as it travels to the server and back. */
interface SyncedNote {
  readonly name: string
  readonly content: string
  readonly type: string
  readonly scope: string
  readonly scope_name: string | null
  readonly tags: readonly string[]
  readonly pinned: boolean
  readonly source_chat_id: string | null
  readonly artifact_id: string | null
}

export interface NoteUpsert extends SyncedNote {
  readonly op: "upsert"
  /** Null for a note that the server has not had from here. */
  readonly base_revision: number | null
  readonly created_at: string | null
}

export interface NoteDeletion {
  readonly op: "delete"
  readonly name: string
  readonly base_revision: number
}

export type VaultSyncOp = NoteUpsert | NoteDeletion

export interface VaultSyncChange extends SyncedNote {
  readonly id: string
  readonly revision: number
  readonly deleted: boolean
}

/** An operation, and what the note was here when it was made: "" for none. */
export interface PlannedOp {
  readonly op: VaultSyncOp
  /** Of the note here, which may be stored under another name. */
  readonly key: string
  readonly hash: string
}
