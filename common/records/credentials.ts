import type { EffortLevel } from "./models.ts"

// Saved values go into the host and never come out: the page sees names, tails and masks.

export interface SavedKeyListing {
  readonly name: string
  /** The last four characters of the value. */
  readonly tail: string
  readonly updatedAt: number
  readonly lastUsedAt: number
  readonly uses: number
  /** Its value was encrypted on another computer, as after a restored backup. */
  readonly isUnreadable: boolean
}

export interface SavedKeyGroupListing {
  readonly id: string
  readonly label: string
  readonly host: string
  readonly provider: string
  readonly createdAt: number
  readonly updatedAt: number
  readonly vars: readonly SavedKeyListing[]
}

/** A field that is not passed stays as it is. */
export interface SavedKeyGroupInput {
  readonly id?: string
  readonly label?: string
  readonly host?: string
  readonly provider?: string
}

/** `group` is the id or the label of a set of keys; a new one is made when there is none. */
export interface KeyImportTarget {
  readonly group?: string
  readonly label?: string
  readonly host?: string
  /** The key is to run this provider's models. One that it rejects takes no saved one's place. */
  readonly provider?: string
}

export interface KeyImportResult {
  readonly group: SavedKeyGroupListing
  readonly saved: readonly string[]
  readonly skipped: readonly { readonly name: string; readonly reason: string }[]
}

export interface ProviderGroupEntry {
  readonly id: string
  readonly label: string
  readonly provider: string
}

/** A provider that a key can be saved for. */
export interface ProviderCatalogEntry {
  readonly id: string
  readonly label: string
  readonly host: string
  readonly envVar: string
  readonly offers: string
  readonly note?: string | undefined
}

/** One model that a set of keys can run. OpenRouter's own entries have only the fields that are not optional. */
export interface ProviderModel {
  /** Sent in requests. */
  readonly id: string
  readonly name: string
  readonly contextK?: number
  readonly inUsd?: number
  readonly outUsd?: number
  /** For what the provider had read before. */
  readonly cachedUsd?: number
  readonly effort: readonly EffortLevel[]
  /** The id without its date. */
  readonly base?: string
  readonly orSlug?: string
  readonly maxOutput?: number
  readonly reasoning?: boolean
  /** Null when nobody says. */
  readonly audioIn?: boolean | null
  readonly defaultEffort?: string | null
  readonly endpoints?: readonly string[]
}

/** The one request that a Library document may cause. `{{env:NAME}}` stands for a saved key's value. */
export interface KeyedFetchRequest {
  readonly url?: string
  readonly method?: string
  readonly headers?: Readonly<Record<string, unknown>>
  readonly body?: unknown
  readonly timeoutMs?: number
}

export interface KeyedFetchResult {
  readonly status: number
  readonly ok: boolean
  readonly body: string
  readonly truncated?: true
}

export interface SavedSignInListing {
  readonly name: string
  readonly label: string
  readonly username: string
  readonly scope: string
  readonly updatedAt: number
  readonly lastUsedAt: number
  readonly uses: number
  readonly lastWindow: string
}

/** A field that is not passed stays as it is. A new sign-in is named after its label. */
export interface SignInInput {
  readonly name?: string
  readonly label?: string
  readonly username?: string
  readonly value?: string
  readonly scope?: string
}

export interface McpServerInput {
  readonly name: string
  readonly command?: string
  readonly args?: readonly string[]
  readonly url?: string
  readonly env?: Readonly<Record<string, string>>
  readonly headers?: Readonly<Record<string, string>>
  /** The only tools offered to models; a text is split at its commas. */
  readonly toolAllow?: readonly string[] | string
  /** The stored name of the server that an edit replaces. */
  readonly replaces?: string
}

export interface McpServerStatus {
  readonly name: string
  readonly detail: string
  readonly enabled: boolean
  readonly connected: boolean
  readonly isConnecting?: true
  readonly tools: number
  readonly error?: string | null
  readonly transport: "http" | "stdio"
  readonly command?: string
  readonly args?: readonly string[]
  readonly url?: string
  readonly env?: Readonly<Record<string, string>>
  readonly headers?: Readonly<Record<string, string>>
  readonly toolAllow?: readonly string[]
}
