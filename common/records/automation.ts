import type { CliEngineId } from "./chat.ts"
import type { EffortLevel } from "./models.ts"
import type { PermissionMode, ToolStep } from "./tools.ts"

export interface RoutineSchedule {
  readonly repeat: "once" | "dates" | "interval" | "daily" | "weekly" | "monthly"
  readonly runAt?: string
  readonly dates?: readonly string[]
  readonly intervalMinutes?: number
  readonly atHour?: number
  readonly atMinute?: number
  /** Monday is 0. */
  readonly weekdays?: readonly number[]
  readonly dayOfMonth?: number
  readonly endAt?: string
}

/** A prompt that this computer sends into a chat on a schedule. Run state is written by the host alone. */
export interface Routine {
  readonly id: string
  readonly name: string
  readonly description?: string
  readonly enabled: boolean
  readonly prompt: string
  readonly projectId?: string
  readonly folder?: string
  readonly engine?: "pmr" | CliEngineId
  readonly model?: string
  readonly effort?: EffortLevel
  readonly permissionMode?: PermissionMode
  readonly memoryVaultIds?: readonly string[]
  readonly schedule: RoutineSchedule
  readonly target?: { readonly kind: string; readonly chatId?: string }
  readonly iteration?: number
  readonly liveChatId?: string
  readonly createdAt: number
  readonly updatedAt: number
  readonly nextRunAt?: number | null
  readonly running?: boolean
  readonly runningSince?: number
  readonly runningRunId?: string
  readonly lastRunAt?: number
  readonly runCount?: number
  readonly [field: string]: unknown
}

export interface RoutineDueEvent {
  readonly routine: Routine
  readonly runId: string
  readonly reason: string
  readonly [field: string]: unknown
}

export interface RoutineRun {
  readonly id: string
  readonly routineId: string
  readonly [field: string]: unknown
}

export interface WorkflowAgent {
  readonly id: string
  readonly name: string
  readonly model: string
  readonly effort?: EffortLevel
  readonly instructions: string
}

export interface WorkflowStep {
  readonly id: string
  readonly type: "llm" | "subagent"
  readonly title: string
  readonly maxRounds?: number
  readonly outputVar?: string
  readonly outputFile?: string
  readonly model?: string
  readonly effort?: EffortLevel
  readonly instructions?: string
  readonly systemPrompt?: string
  readonly mission?: string
  readonly agents?: readonly WorkflowAgent[]
  readonly sharedInstructions?: string
  readonly synthesize?: boolean
  readonly synthesizeModel?: string
  readonly requiresApproval?: boolean
  readonly docPermissions?: unknown
}

export interface Workflow {
  readonly id: string
  readonly name: string
  readonly description?: string
  readonly steps: readonly WorkflowStep[]
  readonly builtin?: boolean
  readonly createdAt?: number
  readonly updatedAt?: number
}

/** A procedure file or folder found on disk. */
export interface Playbook {
  readonly id: string
  readonly name: string
  readonly description: string
  readonly slug: string
  readonly icon?: string
  readonly path: string
  readonly assetRoot: string | null
  readonly bundled: boolean
}

export interface PlaybookInput {
  readonly name: string
  readonly body: string
  readonly description?: string
  readonly icon?: string
  readonly files?: readonly string[]
}

export interface StagedFiles {
  readonly ok: boolean
  readonly staged: readonly string[]
}

/** A playbook as the pickers list it. */
export interface PlaybookEntry {
  readonly id: string
  readonly name: string
  readonly description: string
  readonly icon: string
  /** Comes with the application. */
  readonly builtin: boolean
  readonly slug?: string
  readonly path?: string
  readonly assetRoot?: string | null
  readonly steps?: readonly string[]
}

/** One app event that starts an automation. */
export interface AppTrigger {
  readonly toolkit: string
  readonly trigger_type: string
  readonly name: string | null
}

/** The body of a server automation that runs a workflow. */
export interface CloudRoutine {
  readonly name: string
  readonly model: string
  /** Ends with the tag that ties the automation to its workflow. */
  readonly instruction: string
  /** JSON text of `{steps}`. */
  readonly workflow_json: string | null
  readonly document_ids: readonly string[]
  readonly output_to_document: boolean
  readonly timezone: string
  readonly enabled: boolean
  readonly loop_enabled: boolean
  readonly loop_mode: string
  readonly loop_max_iterations: number
  readonly loop_goal: string | null
  readonly loop_stop_condition: string | null
  readonly max_cost_credits_per_run: number | null
  readonly loop_budget_credits: number | null
  readonly attached_apps: readonly string[]
  readonly trigger_kind: string
  readonly app_triggers: readonly AppTrigger[]
  readonly schedule_type?: string
  readonly interval_minutes?: number
  readonly at_hour?: number
  readonly at_minute?: number
  readonly weekdays?: readonly number[]
  readonly end_at?: string
  readonly day_of_month?: number
  readonly run_at?: string
}

/** An automation as the server keeps it. */
export interface StoredCloudRoutine extends CloudRoutine {
  readonly id: string
  readonly status: string
  readonly next_run_at: string | null
}

export type CloudRunStatus = "queued" | "running" | "waiting" | "succeeded" | "failed" | "canceled"

/** One run of a server automation, as its lists show it. Times are ISO texts. */
export interface CloudRun {
  readonly id: string
  readonly status: CloudRunStatus
  readonly created_at: string
  readonly started_at: string | null
  readonly finished_at: string | null
  readonly progress_at: string | null
  /** The step being run, or the one after which the run is held. */
  readonly step_index: number
  readonly step_total: number
  readonly step_title: string | null
  /** A request that waits for the end of the step. */
  readonly control: "stop" | "pause" | null
  readonly awaiting_step_title: string | null
  readonly output_preview: string | null
  readonly error: string | null
  readonly trigger_reason: "manual" | "schedule" | "loop"
  readonly iteration: number
  /** 100 to the dollar. */
  readonly credits_charged: number
  readonly tool_calls: number
}

/** A run asked for alone, with its transcript. */
export interface CloudRunProgress extends CloudRun {
  readonly awaiting_output: string | null
  readonly output_text: string | null
  readonly segments: readonly CloudRunSegment[]
}

export type CloudRunSegment =
  | { readonly kind: "text"; readonly text: string }
  | { readonly kind: "tools"; readonly title: string; readonly steps: readonly ToolStep[] }

/** The cloud schedule of a workflow, in short. */
export interface WorkflowSchedule {
  readonly routineId: string
  readonly label: string
  readonly nextRunAt: string | null
  readonly running: boolean
  readonly paused: boolean
}
