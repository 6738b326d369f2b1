// The models that the account's server trains for the user or a team, as it answers them.

export interface PersonalModelRecord {
  readonly id: string
  /** What chats keep as their model. A new name does not change it. */
  readonly slug: string
  readonly family: string
  readonly name: string
  /** The user's own, for every answer of the model. */
  readonly instructions?: string
  readonly improving_now: boolean
  /** It has learned something already. */
  readonly ready: boolean
  readonly items_new: number
  readonly items_trained: number
  readonly last_sleep_error?: string | null
}

/** What one of the user's own models says of itself. */
export interface PersonalModelStatus {
  readonly id?: string
  readonly name: string
  readonly family: string
  readonly ready: boolean
  readonly version: number
  readonly items_trained: number
  readonly items_new: number
}

export interface LearnedItem {
  readonly title: string
  readonly created_at?: string
  readonly status?: string
  readonly source?: string
  readonly chars?: number
  readonly note?: string
}

/** What came of the latest improvement that ran overnight. */
export interface ImprovementReport {
  readonly job_id: string
  readonly items: readonly { readonly title?: string }[]
  /** How much better it got on the user's material. */
  readonly gain_nats?: number | null
  readonly version: number
  readonly next_sleep_at?: string | null
}

export interface ImprovementJob {
  readonly id: string
  readonly status: "queued" | "provisioning" | "running" | "publishing" | "succeeded" | "failed" | "canceled"
  readonly stage: string
  /** 0 to 100 */
  readonly pct: number
  readonly created_at: string
  readonly started_at?: string | null
  readonly finished_at?: string | null
  readonly error?: string | null
  readonly result?: { readonly version?: number } | null
}

export interface LearnedSkill {
  readonly id: string
  readonly name: string
  readonly enabled: boolean
  /** Things that it was learned from. */
  readonly member_count: number
  readonly sample_titles: readonly string[]
}
