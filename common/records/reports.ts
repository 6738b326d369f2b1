export interface BugReport {
  readonly description: string
  readonly expected?: string
  readonly chatId?: string
  readonly model?: string
  readonly engine?: string
  readonly accountEmail?: string
  readonly includeConversation: boolean
  readonly conversation?: string
}

export interface UpdaterState {
  readonly state: "idle" | "checking" | "available" | "not-available" | "downloading" | "ready" | "error" | "dev"
  readonly version?: string
  readonly percent?: number
  readonly bytesPerSecond?: number
  readonly transferred?: number
  readonly total?: number
  readonly message?: string
  /** The running application's version; only in the answer to a question. */
  readonly current?: string
}

/** The launch profile of this window. */
export interface AppProfile {
  /** "" for the normal instance. */
  readonly profile: string
  readonly dev: boolean
}
