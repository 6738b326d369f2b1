export type NoteType = "fact" | "preference" | "entity" | "metric" | "dataset" | "decision" | "pattern" | "episode"

/** What the page knows of a note without its text. */
export interface MemoryNote {
  readonly name: string
  readonly type: NoteType
  /** "global" or the id of the project that the note belongs to. */
  readonly scope: string
  readonly scopeName?: string
  readonly tags: readonly string[]
  readonly created: number
  readonly updated: number
  readonly pinned?: true
  readonly sourceChatId?: string
  readonly artifactId?: string
  readonly links: readonly string[]
  readonly backlinks: readonly string[]
  readonly excerpt: string
  readonly bytes: number
  readonly vaultId?: string
  readonly vaultName?: string
}

export interface MemoryVault {
  readonly id: string
  /** Also says the folder where several vaults were given one name. */
  readonly name: string
  /** The name that it was given, where `name` says more. */
  readonly given?: string
  readonly path: string
  readonly noteCount?: number
  readonly byType?: Readonly<Record<string, number>>
  readonly cloudLinked?: boolean
  /** Its folder is not there or cannot be read, as on a drive that is not connected. */
  readonly unreachable?: true
}

/** The note on this computer that a cloud document is the copy of. */
export interface CloudNote {
  readonly vaultId: string
  /** Null: it was deleted here. */
  readonly name: string | null
  /** What it is called in the cloud, as far as known here. Missing until the cloud has heard of the name here. */
  readonly cloudName?: string
}

/** By the ids of the cloud documents. */
export type CloudNotes = Readonly<Record<string, CloudNote>>

/** The first vault in short. */
export interface MemoryConfig {
  readonly vaultPath: string
  readonly vaultId: string
  readonly noteCount: number
  readonly byType: Readonly<Record<string, number>>
}

export interface MemoryEdge {
  readonly source: string
  readonly target: string
  readonly vaultId: string
}

/** A field that is left out keeps what the note has; null empties it. */
export interface MemoryNoteInput {
  readonly name: string
  readonly content: string
  /** The text that `content` was made from. What others have written into the note since then is kept. */
  readonly madeFrom?: string
  readonly type?: NoteType
  readonly scope?: string
  readonly scopeName?: string | null
  readonly tags?: readonly string[]
  readonly pinned?: boolean
  readonly vaultId?: string
  /** The note's name before a rename. */
  readonly prevName?: string
  /** Refused when the name is taken. Otherwise the note of that name is changed. */
  readonly mustBeNew?: boolean
  readonly sourceChatId?: string | null
  readonly artifactId?: string | null
}

export interface MemorySearchRequest {
  readonly vaultIds?: readonly string[]
  readonly query: string
  readonly type?: NoteType
  /** Finds the notes of this project and the global ones; all notes when it is missing. */
  readonly scope?: string
  readonly limit?: number
}

export interface MemorySearchHit {
  readonly name: string
  readonly type: NoteType
  readonly scope: string
  readonly excerpt: string
  readonly score: number
  readonly vaultId: string
  readonly vaultName: string
}

export interface MemoryRecallRequest {
  /** Whose agent is reminded. */
  readonly chatId?: string
  readonly vaultIds?: readonly string[]
  readonly projectId?: string
  readonly projectName?: string
  readonly query?: string
  readonly budgetTokens?: number
}

export interface MemoryRecall {
  readonly index: string
  readonly recalled: string
  readonly count: number
  readonly vaults: readonly { readonly id: string; readonly name: string }[]
}

/** How the vault that is kept in the account stands. */
export interface MirrorStatus {
  readonly enabled: boolean
  readonly vaultId: string | null
  readonly orgId: string | null
  readonly slug: string | null
  readonly device: string | null
  readonly lastSyncAt: number | null
  readonly lastError: string | null
  readonly cursor: number
  readonly trackedNotes: number
  readonly signedIn: boolean
  readonly localVaultId: string
}

export interface MirrorLinkOptions {
  readonly localVaultId?: string
  /** A team's vault, which its members share. */
  readonly orgId?: string | null
  readonly slug?: string
  readonly name?: string
}

/** What one pass of the mirror did, or the sentence that says why it did not. */
export type SyncPassResult =
  | {
      readonly ok: true
      /** Notes written or removed here. */
      readonly applied: number
      readonly pushed: number
      readonly conflicts: readonly SyncConflict[]
      readonly cursor: number
    }
  | { readonly ok: false; readonly error: string }

export type SyncConflict =
  | { readonly name: string; readonly status: "conflict" | "error"; readonly error: string | null }
  | { readonly name: string; readonly status: "forked"; readonly copy: string }
