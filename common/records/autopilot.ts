/** What fires a task, and whether it can. */
export interface AutopilotTrigger {
  readonly kind: string
  /** Any other value than "armed" means that it will not fire. */
  readonly status: string
  readonly reason?: string
  /** When it fires next, if that is known. */
  readonly next?: number
}

export interface AutopilotTask {
  readonly id: string
  readonly name: string
  readonly approved: boolean
  readonly trusted: boolean
  readonly running: boolean
  readonly queued: boolean
  readonly runsToday: number
  readonly triggers: readonly AutopilotTrigger[]
  /** What it may touch, as it has declared it. */
  readonly needs: TaskNeeds
  readonly budget: TaskBudget
  readonly lastRun?: { readonly at: number; readonly ok: boolean; readonly error?: string }
}

export interface TaskNeeds {
  readonly files?: readonly { readonly path: string; readonly access: "read" | "write" }[]
  /** Sites. */
  readonly browser?: readonly string[]
  /** Connected apps. */
  readonly apps?: readonly string[]
  readonly ai?: boolean
}

export interface TaskBudget {
  readonly runsPerDay: number
  readonly minutesPerRun: number
}

export interface AutopilotSnapshot {
  readonly ok: boolean
  readonly error?: string
  readonly paused: boolean
  readonly tasks: readonly AutopilotTask[]
  /** What has happened, in sentences, oldest first. */
  readonly recent: readonly string[]
  /** What running tasks wait for, oldest first. */
  readonly questions?: readonly AutopilotQuestion[]
}

/** A running task needs a yes or no. */
export interface AutopilotQuestion {
  readonly id: string
  readonly question: string
  readonly task?: string
  readonly detail?: string
}

/** A task that was taken in and waits for the user's approval. */
export interface AddedTask {
  readonly id: string
  readonly task: { readonly name: string }
  /** What it may touch and when it runs, in plain words. */
  readonly sheet: string
}

export interface ArmedTask {
  readonly status: { readonly name: string; readonly triggers: readonly AutopilotTrigger[] }
}
