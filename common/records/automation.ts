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

/** Which chat the runs of a routine use. */
export type RoutineTarget =
  /** A new chat for every run. */
  | { readonly kind: "fresh" }
  /** One chat that is kept going until its context is full enough, then a new one. */
  | ({ readonly kind: "rolling" } & RoutineHandover)
  | ({ readonly kind: "chat"; readonly chatId: string } & RoutineHandover)

export interface RoutineHandover {
  /** How full the context may be, in percent, before the next run starts a new chat. */
  readonly rollAtContextPct?: number
  /** Sent in the old chat just before it is replaced. */
  readonly handoffPrompt?: string
}

/** A prompt that this computer sends into a chat on a schedule. */
export interface Routine extends RoutineRunState {
  readonly id: string
  readonly name: string
  readonly description?: string
  readonly enabled: boolean
  readonly prompt: string
  /** In place of `prompt` for the first run of a conversation. */
  readonly firstPrompt?: string
  readonly projectId?: string
  /** The project's folder when absent. */
  readonly folder?: string
  readonly engine?: "pmr" | CliEngineId
  readonly model?: string
  readonly effort?: EffortLevel
  readonly permissionMode?: PermissionMode
  readonly memoryVaultIds?: readonly string[]
  readonly schedule: RoutineSchedule
  readonly target?: RoutineTarget
  /** Run once at the next start when a time went by while the application was closed. */
  readonly catchUp?: boolean
  /** The notes that outlive a conversation: a path in the working folder. */
  readonly stateFile?: string
  readonly maxRuns?: number
  readonly maxUsdTotal?: number
  /** A condition that each reply is judged by. */
  readonly stopWhen?: string
  /** Runs made in the current conversation. */
  readonly iteration?: number
  /** The chat in use by a target that keeps one. */
  readonly liveChatId?: string
  readonly consecutiveFailures?: number
  /** Why it is off, in one sentence. */
  readonly disabledReason?: string
  readonly createdAt: number
  readonly updatedAt: number
}

/** What the host alone writes. Times are milliseconds. */
export interface RoutineRunState {
  readonly nextRunAt?: number
  /** The last run, or the last time that was skipped. */
  readonly lastRunAt?: number
  readonly runCount?: number
  readonly running?: boolean
  readonly runningSince?: number
  readonly runningRunId?: string
  /** Which page runs it, of whichever instance. */
  readonly runningPage?: string
  /** What the runs have cost that the log no longer holds, in dollars. */
  readonly droppedCostUsd?: number
}

export type RoutineTrigger = "schedule" | "catchup" | "manual"

export interface RoutineDueEvent {
  readonly routine: Routine
  readonly runId: string
  readonly trigger: RoutineTrigger
  readonly iteration: number
}

/** One line of a routine's log. */
export interface RoutineRun {
  readonly id: string
  readonly routineId: string
  readonly trigger: RoutineTrigger
  readonly iteration: number
  readonly startedAt: number
  /** Stopped: a limit ended the routine before the run began, or the user ended the run. */
  readonly status: "running" | "succeeded" | "failed" | "stopped"
  readonly endedAt?: number
  readonly chatId?: string
  readonly messageId?: string
  /** How full the context was afterwards, from 0 to 1. */
  readonly contextPct?: number
  readonly costUsd?: number
  /** Nobody tells what its model costs. */
  readonly isCostUnknown?: boolean
  readonly output?: string
  readonly error?: string
  /** Its model's provider is away, and nothing of an answer has come yet. */
  readonly hasOnlyWaited?: boolean
  /** The conversation was handed over: the next run starts a new chat. */
  readonly rolled?: boolean
}

/** What becomes known of a run on the way. */
export type RoutineRunPatch = Pick<RoutineRun, "id" | "routineId"> & Partial<RoutineRun>

export interface RoutineFinishPatch {
  readonly ok?: boolean
  /** Kept as it is when absent; "" forgets the chat. */
  readonly liveChatId?: string
  readonly iteration?: number
  /** Switch the routine off, with the reason. */
  readonly disable?: boolean
  readonly disableReason?: string
}

export interface WorkflowHelper {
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
  readonly agents?: readonly WorkflowHelper[]
  readonly sharedInstructions?: string
  readonly synthesize?: boolean
  readonly synthesizeModel?: string
  /** A run on the server waits after this step until the user approves it. */
  readonly requiresApproval?: boolean
  readonly docPermissions?: DocPermissions
}

/** Limits the cloud documents that a step may use. No document is in both lists. */
export interface DocPermissions {
  readonly confine: boolean
  readonly readIds: readonly string[]
  /** These may be read too. */
  readonly editIds: readonly string[]
}

export interface Workflow {
  readonly id: string
  readonly name: string
  readonly description?: string
  /** When an agent should pick this workflow. */
  readonly whenToUse?: string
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

export interface PlaybookAsset {
  readonly name: string
  readonly bytes: number
}

export interface PlaybookDraft {
  readonly name: string
  readonly body: string
  readonly description?: string
  readonly icon?: string
  readonly files?: readonly string[]
}

export interface StageResult {
  readonly ok: boolean
  readonly staged: readonly string[]
  /** Paths of picked files that are not in the folder: too large to be copied, or gone. */
  readonly left?: readonly string[]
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
  readonly created_at: string
  readonly updated_at: string
}

export type CloudRunStatus = "queued" | "running" | "waiting" | "succeeded" | "failed" | "canceled"

/** One run of a server automation, as its lists show it. Times are ISO texts. */
export interface WorkflowRun {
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
  /** Why the model gives no answer at the moment, in one line. */
  readonly delay?: string | undefined
  readonly awaiting_step_title: string | null
  readonly output_preview: string | null
  readonly error: string | null
  readonly trigger_reason: "manual" | "schedule" | "loop"
  readonly iteration: number
  /** 100 to the dollar. */
  readonly credits_charged: number
  /** Nobody knows what a model of it costs, so it has cost more than that. */
  readonly is_cost_unknown?: true
  readonly tool_calls: number
}

/** A run asked for alone, with its transcript. */
export interface CloudRunProgress extends WorkflowRun {
  readonly awaiting_output: string | null
  readonly output_text: string | null
  readonly segments: readonly CloudRunSegment[]
}

/** `step` names the step of the workflow that it belongs to. */
export type CloudRunSegment = { readonly step?: string } & (
  | { readonly kind: "text"; readonly text: string }
  | { readonly kind: "tools"; readonly title: string; readonly steps: readonly ToolStep[] }
)

/** The cloud schedule of a workflow, in short. */
export interface WorkflowSchedule {
  readonly routineId: string
  /** "" when it has only been run by hand. */
  readonly label: string
  readonly nextRunAt: string | null
  readonly running: boolean
  readonly paused: boolean
}
