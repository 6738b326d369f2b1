/** What a tool call answers. The host's own failures are `ok: false` with one sentence in `error`. */
export interface ToolResult {
  readonly ok: boolean
  readonly result?: string
  readonly error?: string
  /** Data URLs. */
  readonly images?: readonly string[]
  readonly audio?: readonly ToolAudio[]
  /** For a script, whose answers are nothing but what was read: what a model would find written there beside it. */
  readonly notes?: readonly string[]
}

export interface ToolAudio {
  /** Base64. */
  readonly data: string
  readonly format: string
  readonly label?: string
}

/** What a host tool knows of the chat that calls it. */
export interface ToolMeta {
  readonly chatId?: string
  /** Of the chat, when it is not the chat itself that calls. */
  readonly subAgentId?: string
  readonly projectId?: string
  readonly projectName?: string
  readonly vaultIds?: readonly string[]
  /** Set by command-line agents, which may use every vault. */
  readonly allVaults?: boolean
  /** Set where the application itself reads a document through, and no line may lose its end. */
  readonly wholeLines?: boolean
  /** A script gets the answer: all that there is, unless it asks for less, and as it is. */
  readonly forScript?: boolean
  /** Files and folders that the user has put into the chat. They can be read without a working folder. */
  readonly given?: readonly string[]
  /** For work that nobody watches: until when its models' provider is waited for while it is away. */
  readonly waitsUntil?: number
}

export const PERMISSION_MODES = ["plan", "review", "readonly", "auto", "bypass"] as const
export type PermissionMode = (typeof PERMISSION_MODES)[number]

export interface ToolApproval {
  readonly token: string
  readonly mode: PermissionMode
  /** The call is one of those that ask even in "auto". */
  readonly danger: boolean
  /** A path of the call leaves the working folder. */
  readonly outside: boolean
  /** All that the call does, in lines; the beginning of it once it is decided. */
  readonly command: string
  readonly decided?: "approved" | "denied"
}

/** One row of a tools segment. */
export interface ToolStep {
  readonly id: string
  readonly name: string
  readonly label: string
  readonly status: "pending" | "running" | "done" | "error"
  /** Of a long one the beginning and the end, with a word on what is missing. */
  readonly output?: string
  /** How a command ended that did not succeed, such as "exit code 1". The call itself is done. */
  readonly ending?: string
  /** A small copy of the picture that the call has shown the model. Only the page keeps it. */
  readonly picture?: string
  readonly approval?: ToolApproval
  /** Prefix of the ids of the calls that this row made. */
  readonly owner?: string
  /** The row of the call that made this one, unless an owner's prefix names a later row. */
  readonly parent?: string
  /** What the label has no room for, such as the whole command. */
  readonly detail?: string
  readonly durationMs?: number
}

/** The check that every saved, written or edited document reports. */
export interface DocumentCheck {
  readonly complete: boolean
  readonly errors?: readonly string[]
  readonly warnings?: readonly string[]
  readonly [fact: string]: unknown
}

/** The picture of a page as a data URL. */
export type BrowserShot =
  | {
      readonly ok: true
      readonly dataUrl: string
      readonly width: number
      readonly height: number
      /** The page is taller than the picture. */
      readonly truncated: boolean
      /** What went wrong in its scripts, and what it could not load. */
      readonly errors?: readonly string[]
    }
  | { readonly ok: false; readonly error: string }
