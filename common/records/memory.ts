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
  readonly name: string
  readonly path: string
  readonly noteCount?: number
  readonly byType?: Readonly<Record<string, number>>
  readonly cloudLinked?: boolean
}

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

export interface MemoryNoteInput {
  readonly name: string
  readonly content: string
  readonly type?: NoteType
  readonly scope?: string
  readonly scopeName?: string
  readonly tags?: readonly string[]
  readonly pinned?: boolean
  readonly vaultId?: string
  /** The note's name before a rename. */
  readonly prevName?: string
  readonly sourceChatId?: string
  readonly artifactId?: string
}

export interface MemoryRecallRequest {
  readonly vaultIds: readonly string[]
  readonly projectId?: string
  readonly projectName?: string
  readonly query: string
  readonly budgetTokens: number
}

export interface MemoryRecall {
  readonly index: string
  readonly recalled: string
  readonly count: number
  readonly vaults: readonly { readonly id: string; readonly name: string }[]
}
