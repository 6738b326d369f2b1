import type { CollabPerson } from "./account.ts"

/** A document's co-editing state. Fields ending in `_b64` hold Yjs updates. */
export interface CollabState {
  readonly initialized: boolean
  readonly state_b64: string | null
  /** The highest number folded into the state. */
  readonly state_seq: number
  readonly seq: number
  readonly updates: readonly CollabUpdate[]
}

export interface CollabUpdate {
  readonly seq: number
  readonly update_b64: string
  /** Of the copy that sent it. */
  readonly client_id: string
}

export interface CollabInitRequest {
  readonly client_id: string
  readonly state_b64: string
}

/** Refused when another copy was first: its state then comes along, covering everything up to `seq`. */
export interface CollabInitReply {
  readonly accepted: boolean
  readonly state_b64: string | null
  readonly seq: number
  readonly state_seq: number
}

/** What one copy shows of itself to the others; only the copies read `state`. */
export interface CollabPresence {
  readonly clientID: number
  readonly state: unknown
}

/** Another copy that is open now. */
export interface CollabPresenceEntry {
  readonly client_id: string
  readonly user_email: string
  readonly state: CollabPresence
}

export interface CollabCompaction {
  readonly state_b64: string
  readonly covers_seq: number
  /** The document's text as the copy sees it. */
  readonly markdown: string
}

export interface CollabSyncRequest {
  readonly client_id: string
  readonly since_seq: number
  readonly updates: readonly string[]
  readonly presence?: CollabPresence
  readonly leave?: true
  readonly compact?: CollabCompaction
}

export interface CollabSyncReply {
  readonly seq: number
  readonly state_seq: number
  readonly compacted: boolean
  readonly updates: readonly CollabUpdate[]
  readonly presence: readonly CollabPresenceEntry[]
}

export interface CollabVersion {
  readonly id: string
  readonly seq: number
  readonly label: string | null
  readonly created_at: string
  readonly created_by: CollabPerson
  readonly chars: number
  readonly contributors: readonly CollabPerson[]
  /** Saved by a person under a name. */
  readonly named: boolean
}

export interface FullCollabVersion extends CollabVersion {
  readonly markdown: string
  readonly state_b64: string
}

export interface CollabVersionInput {
  readonly label: string | null
  readonly state_b64: string
  readonly markdown: string
}
