import type { CliEngineId } from "./chat.ts"

export interface TerminalOptions {
  readonly cwd?: string
  readonly cols?: number
  readonly rows?: number
  readonly initialCommand?: string
}

/** One event of a turn of a command-line agent; the last one is `done` or `error`. */
export interface CliEngineEvent {
  readonly type: string
  readonly [field: string]: unknown
}

export interface CliModelOption {
  readonly id: string
  readonly name: string
  readonly [field: string]: unknown
}

export type SetupEvent =
  | { readonly type: "status"; readonly step: string; readonly state: string; readonly label: string }
  | { readonly type: "log"; readonly text: string }
  | { readonly type: "auth_url"; readonly url: string }
  | { readonly type: "auth_code_required" }
  | { readonly type: "done"; readonly installed?: boolean; readonly signedIn?: boolean; readonly version?: string }
  | { readonly type: "error"; readonly error: string; readonly hint?: string }

export interface CliSetupStatus {
  readonly supported: boolean
  readonly installed: boolean
  readonly version?: string
  readonly signedIn: boolean | "unknown"
  readonly binPath?: string
  readonly sunset: { readonly note?: string } | null
  readonly reason?: string
}

export interface GitWorktree {
  readonly path: string
  readonly branch: string | null
  readonly bare: boolean
  readonly detached: boolean
  /** The folder that the repository was made in. */
  readonly main: boolean
}

export interface GitChanges {
  readonly branch: string | null
  /** How many files were changed or are new. */
  readonly dirty: number
  /** The first 50 of them. */
  readonly files: readonly { readonly state: string; readonly path: string }[]
  /** The changes in one line; "" when there are none. */
  readonly shortstat: string
}

/** A prompt or command that the user has saved. */
export interface DeckItem {
  readonly id: string
  readonly label: string
  readonly text: string
  readonly kind: "prompt" | "command"
  readonly description: string
  readonly createdAt: number
  readonly updatedAt: number
}

export interface ConnectorAccount {
  readonly connection_id: string
  readonly label?: string | null
  readonly is_default: boolean
  readonly status: string
}

export type McpEngine = "pmr" | CliEngineId
