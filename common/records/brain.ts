/** In the order in which they are shown. */
export const brainKindNames = ["procedure", "policy", "fact", "reference", "glossary"] as const
export type BrainKind = (typeof brainKindNames)[number]

export const brainStatuses = ["draft", "active", "archived"] as const

export interface BrainEntries {
  readonly entries: readonly BrainEntry[]
}

/** The active entries as Markdown files that any agent can load. */
export interface BrainExport {
  readonly entry_count: number
  readonly files: readonly BrainFile[]
}

export interface BrainFile {
  readonly path: string
  readonly content: string
}

/** One entry of the Company Brain, as the account's server keeps it. */
export interface BrainEntry {
  readonly id: string
  /** Null: the account's own. */
  readonly org_id: string | null
  readonly kind: BrainKind
  readonly title: string
  readonly content: string
  readonly tags: readonly string[]
  readonly status: (typeof brainStatuses)[number]
  readonly sources: readonly { readonly type: string; readonly label: string }[]
  readonly revision: number
  readonly created_by_email: string
  readonly updated_by_email: string
  readonly created_at: string
  readonly updated_at: string
  readonly verified_at: string | null
  readonly verified_by_email: string | null
  readonly consult_count: number
  readonly last_consulted_at: string | null
}
