import type { ShareRole } from "./cloudDocuments.ts"

/** The server side of a document: where it keeps records, and through which it asks models and acts in apps. */
export interface DocumentApp {
  readonly id: string
  readonly document_id: string
  readonly enabled: boolean
  readonly collections: readonly string[]
  readonly connectors: readonly string[]
  readonly your_role: ShareRole
  /** How many there are, for whoever asks for the server side of a document. */
  readonly records?: number
}

export interface AppRecord {
  readonly key: string
  readonly value: unknown
  readonly updated_at: string
}

/** The oldest first. */
export interface AppRecords {
  readonly records: readonly AppRecord[]
  readonly more: boolean
}
