import type { EffortLevel } from "./models.ts"

// Saved values go into the host and never come out: the page sees names, tails and masks.

export interface SavedKeyListing {
  readonly name: string
  /** The last four characters of the value. */
  readonly tail: string
  readonly updatedAt: number
  readonly lastUsedAt: number
  readonly uses: number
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

export interface KeyImport {
  readonly group: SavedKeyGroupListing
  readonly saved: readonly string[]
  readonly skipped: readonly { readonly name: string; readonly reason: string }[]
}

export interface ProviderGroup {
  readonly id: string
  readonly label: string
  readonly provider: string
}

export interface ProviderModel {
  readonly id: string
  readonly name: string
  readonly contextK?: number
  readonly inUsd?: number
  readonly outUsd?: number
  readonly effort: readonly EffortLevel[]
  readonly reasoning: boolean
  readonly audioIn?: boolean | null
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

export interface SignInInput {
  readonly name?: string
  readonly label: string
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
  readonly toolAllow?: readonly string[]
}

export interface McpServerStatus {
  readonly name: string
  readonly detail: string
  readonly enabled: boolean
  readonly connected: boolean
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
