import type { CollabPerson } from "./account.ts"

export type ShareRole = "owner" | "editor" | "viewer"

/** One document that the account's server keeps: the copy of something local, or one made there. */
export interface CollabDocument {
  readonly id: string
  readonly kind: "library" | "memory" | "chat" | "automation"
  /** The Library document, note name or chat that it was published from. */
  readonly local_id: string | null
  readonly title: string
  /** Of a memory note the name of its vault. */
  readonly description: string
  /** "markdown", "html", "pdf", "docx", or "chat" for a shared chat. */
  readonly doc_kind: string
  /** JSON text of further facts. */
  readonly meta_json: string | null
  readonly owner: CollabPerson
  readonly my_role: ShareRole
  readonly share_count: number
  /** Its link is on. Only its owner hears of it. */
  readonly has_link?: boolean
  readonly source?: "automation" | null
  readonly active_editors: readonly CollabPerson[]
  readonly content_chars?: number
  /** A co-editing state exists. */
  readonly collab_ready?: boolean
  /** Its text has typed changes of which `updated_at` tells nothing yet. */
  readonly has_typed_text?: boolean
  readonly created_at: string
  readonly updated_at: string
  /** Only of a document that is fetched alone, or that changed. */
  readonly content?: string
}

export interface CollabDocuments {
  readonly documents: readonly CollabDocument[]
}

export interface OwnCollabDocuments extends CollabDocuments {
  /** When some were lately lost with a damaged file of the server. */
  readonly lost_at: number | null
}

/** A document as the agent's tools see it. */
export interface AgentDocument {
  /** Of a document that somebody else shares with the user. */
  readonly shared_by?: string
  readonly id: string
  readonly title: string
  /** Of a memory note, when the account owns it. */
  readonly vault?: string
  readonly vault_id?: string
  readonly format: string
  readonly updated_at: string
}

export interface FullAgentDocument extends AgentDocument {
  readonly content: string
}

export interface CloudDocumentInput {
  readonly kind: CollabDocument["kind"]
  readonly local_id: string
  readonly title: string
  readonly content: string
  /** The text that the content was made from: what others have written there since stays. */
  readonly made_from?: string
  readonly doc_kind: string
  readonly description?: string
  readonly meta_json?: string
}

export interface CloudChanges {
  readonly documents: readonly CollabDocument[]
  /** Sent back as the mark of the next question. */
  readonly server_time: string
}

/** What a copy on this computer and its cloud document last had in common. */
export interface ExchangedText {
  readonly cloudId: string
  /** Of a PDF or Word file only its fingerprint. */
  readonly text: string
  /** Title, tags and the like, in one text. */
  readonly facts: string
  /** The `updated_at` of the cloud document, all of which the text holds. */
  readonly updatedAt?: string | undefined
}

/** A share of a document: the person, and what they may do. */
export interface DocumentShare extends CollabPerson {
  readonly role: "editor" | "viewer"
  readonly created_at: string
}

/** Whoever opens the link gets its role. A disabled link has no code, address and time. */
export interface ShareLink {
  readonly enabled: boolean
  readonly code: string | null
  readonly url: string | null
  readonly role: "editor" | "viewer"
  readonly created_at: string | null
}

export interface DocShareList {
  readonly owner: CollabPerson
  readonly shares: readonly DocumentShare[]
  /** Everybody who has changed the text, also those who have no access any more. */
  readonly writers?: readonly CollabPerson[]
  readonly can_manage: boolean
  readonly link: ShareLink | null
}

/** One message of a shared chat, as its document and its co-editing log keep it. */
export interface SharedChatItem {
  readonly id: string
  readonly role: "user" | "assistant"
  readonly authorId: string | null
  readonly authorName: string
  readonly authorEmail: string
  /** The whole message as JSON text. */
  readonly json: string
  readonly at: number
}
