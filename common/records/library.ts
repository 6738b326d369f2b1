export type DocKind = "html" | "markdown" | "pdf" | "docx" | "video"

/** One document of the Library's index. */
export interface LibraryEntry {
  readonly id: string
  readonly title: string
  readonly description: string
  readonly kind: DocKind
  /** File name inside the Library folder. */
  readonly file: string
  readonly bytes: number
  readonly createdAt: number
  readonly sourceChatId: string | null
  readonly updatedAt?: number
}

export interface LibraryVersion {
  readonly file: string
  readonly at: number
  readonly bytes: number
  readonly [field: string]: unknown
}

/** What the page sends to save a document: an existing id updates that document in place. */
export interface LibrarySaveMeta {
  readonly id?: string
  readonly title?: string
  readonly kind?: DocKind
  readonly description?: string
  readonly sourceChatId?: string | null
}

export interface DashboardTemplate {
  readonly id: string
  readonly name: string
  readonly file: string
  readonly [field: string]: unknown
}

export interface VideoProgress {
  readonly docId: string
  readonly phase: string
  readonly [field: string]: unknown
}
