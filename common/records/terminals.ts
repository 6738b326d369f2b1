import type { CliEngineId } from "./chat.ts"

export interface TerminalOptions {
  readonly cwd?: string
  readonly cols?: number
  readonly rows?: number
  readonly initialCommand?: string
}

/** A terminal as the host knows it. */
export interface RunningTerminal {
  readonly id: string
  /** Its shell has not ended. */
  readonly isAlive: boolean
}

/** One turn of a chat on a command-line agent. */
export interface CliTurnRequest {
  readonly prompt: string
  /** The agent's own session to go on with. A new one begins without it, except that Grok's sessions are named here. */
  readonly sessionId?: string
  /** Goes on in a copy of the session. */
  readonly forkSession?: true
  /** The agent's own choice without it. */
  readonly model?: string
  readonly effort?: string
  /** The home folder without it. */
  readonly cwd?: string
  /** For when the model cannot be reached. */
  readonly fallbackModel?: string
  /** Changes are proposed instead of made. */
  readonly planMode?: true
  /** Further folders to work in. */
  readonly addDirs?: readonly string[]
  readonly persona?: string
  /** Tells the agent of the application, and of the rest below. */
  readonly appendix: boolean
  /** The session begins with this turn. */
  readonly appendixFirstTurn?: true
  readonly appendixExtra?: string
  /** Empty: memory is off in this chat. Null: there is no vault yet. */
  readonly memoryVaultIds?: readonly string[] | null
}

/** Tokens of a whole turn. */
export interface CliTurnUsage {
  readonly input: number
  readonly output: number
  readonly cacheRead: number
  readonly cacheCreate: number
}

/** One event of a turn of a command-line agent; the last one is `done` or `error`. */
export type CliEngineEvent =
  | { readonly type: "init"; readonly sessionId: string | null; readonly model?: string }
  | { readonly type: "text" | "thinking"; readonly text: string }
  | {
      readonly type: "tool_begin"
      readonly id: string
      readonly name: string
      readonly input: unknown
      /** The call of the sub-agent that makes this one. */
      readonly parentId?: string
    }
  | {
      readonly type: "tool_end"
      readonly id: string
      readonly ok: boolean
      /** At most 4,000 characters. */
      readonly result: string
      readonly parentId?: string
    }
  | {
      readonly type: "done"
      readonly result: string
      readonly sessionId: string | null
      readonly usage?: CliTurnUsage
      /** What the conversation takes up in the model's memory. */
      readonly contextTokens: number
      /** 0 when the agent does not say. */
      readonly contextWindow: number
      /** Of the whole session so far, with the one that it was copied from. */
      readonly costUsd?: number
      readonly numTurns?: number
      readonly durationMs?: number
    }
  | { readonly type: "error"; readonly error: string; readonly sessionId?: string | null }

export type CliAvailability =
  | { readonly ok: true; readonly version: string }
  | { readonly ok: false; readonly error: string; readonly disabled?: true }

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
  readonly engine: string
  readonly supported: boolean
  readonly installed: boolean
  readonly version?: string
  readonly signedIn: boolean | "unknown"
  readonly binPath?: string | null
  /** The tool's maker gives it up. */
  readonly sunset?: { readonly note?: string } | null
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

export interface WorktreeStatus {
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

/** A ready-made request that command-line agents offer as a command. */
export interface PromptDescriptor {
  readonly name: string
  readonly title: string
  readonly description: string
  readonly arguments: readonly { readonly name: string; readonly description: string; readonly required: boolean }[]
}

export interface PromptText {
  readonly description: string
  readonly messages: readonly [
    { readonly role: "user"; readonly content: { readonly type: "text"; readonly text: string } },
  ]
}

/** A text that the user can hand to a command-line agent by its address. */
export interface ResourceDescriptor {
  readonly uri: string
  readonly name: string
  readonly description: string
  readonly mimeType: string
}

export interface ResourceText {
  readonly uri: string
  readonly mimeType: string
  readonly text: string
}

export interface ConnectorAccount {
  readonly connection_id: string
  readonly label?: string | null
  readonly is_default: boolean
  readonly status: string
}

export type McpEngine = "pmr" | CliEngineId
