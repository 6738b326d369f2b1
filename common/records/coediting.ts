import type { Person } from "./account.ts"

/** A document's co-editing state. Fields ending in `_b64` hold Yjs updates. */
export interface CoEditState {
  readonly initialized: boolean
  readonly state_b64: string | null
  /** The highest number folded into the state. */
  readonly state_seq: number
  readonly seq: number
  readonly updates: readonly CoEditUpdate[]
}

export interface CoEditUpdate {
  readonly seq: number
  readonly update_b64: string
  /** Of the copy that sent it. */
  readonly client_id: string
}

export interface CoEditInitRequest {
  readonly client_id: string
  readonly state_b64: string
}

/** Refused when another copy was first: its state then comes along, covering everything up to `seq`. */
export interface CoEditInitAnswer {
  readonly accepted: boolean
  readonly state_b64: string | null
  readonly seq: number
  readonly state_seq: number
}

/** What one copy shows of itself to the others; only the copies read `state`. */
export interface CoEditPresence {
  readonly clientID: number
  readonly state: unknown
}

export interface CoEditCompaction {
  readonly state_b64: string
  readonly covers_seq: number
  /** The document's text as the copy sees it. */
  readonly markdown: string
}

export interface CoEditSyncRequest {
  readonly client_id: string
  readonly since_seq: number
  readonly updates: readonly string[]
  readonly presence?: CoEditPresence
  readonly leave?: true
  readonly compact?: CoEditCompaction
}

export interface CoEditSyncAnswer {
  readonly seq: number
  readonly state_seq: number
  readonly compacted: boolean
  readonly updates: readonly CoEditUpdate[]
  readonly presence: readonly {
    readonly client_id: string
    readonly user_email: string
    readonly state: CoEditPresence
  }[]
}

export interface DocumentVersion {
  readonly id: string
  readonly seq: number
  readonly label: string | null
  readonly created_at: string
  readonly created_by: Person
  readonly chars: number
  readonly contributors: readonly Person[]
  /** Saved by a person under a name. */
  readonly named: boolean
}

export interface FullDocumentVersion extends DocumentVersion {
  readonly markdown: string
  readonly state_b64: string
}

export interface DocumentVersionInput {
  readonly label: string | null
  readonly state_b64: string
  readonly markdown: string
}
