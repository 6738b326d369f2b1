import { blankAutomation } from "../../../common/cloudRoutine.ts"
import type { AppTrigger, CloudRoutine, StoredCloudRoutine, Workflow } from "../../../common/records/automation.ts"
import type { ModelInfo } from "../../../common/records/models.ts"
import { clampInterval } from "../../../common/schedule.ts"
import { withModels } from "../../../common/workflowSteps.ts"
import { workflowRunTag, workflowTag, workflowTagOf } from "../../../common/workflows.ts"
import { automationTimeZone } from "../../account/timeZones.ts"
import type { WorkspaceState } from "../../state/workspaceState.ts"

/** What the server cannot look up itself. */
export interface AutomationContext {
  readonly models: readonly ModelInfo[]
  readonly orAll: readonly ModelInfo[]
  readonly timezone: string
}

export const automationContext = ({
  models,
  orAllModels,
  settings,
}: Pick<WorkspaceState, "models" | "orAllModels" | "settings">): AutomationContext => ({
  models,
  orAll: orAllModels,
  timezone: automationTimeZone(settings),
})

// ---- models ----

/** The name by which the server knows a model. */
function resolveModelSlug({ models, orAll }: Pick<AutomationContext, "models" | "orAll">, id: string): string {
  const all = [...models, ...orAll]
  return (all.find((model) => model.id === id) ?? all.find((model) => model.orSlug === id))?.orSlug || id
}

// ---- bodies ----

/** An automation that runs the workflow when it is told to, and says nothing yet about when. */
export function automationBody({ name, steps }: Workflow, context: AutomationContext): CloudRoutine {
  const model = steps.find(({ type }) => type === "llm")?.model
  return {
    ...blankAutomation,
    name,
    ...(model && { model: resolveModelSlug(context, model) }),
    workflow_json: JSON.stringify({
      steps: steps.map((step) => withModels(step, (id) => resolveModelSlug(context, id))),
    }),
    timezone: context.timezone,
  }
}

/** An automation runs the steps that it was saved with. */
export const holdsOlderSteps = (
  { workflow_json }: StoredCloudRoutine,
  workflow: Workflow,
  context: AutomationContext,
): boolean => workflow_json !== automationBody(workflow, context).workflow_json

export const scheduledInstruction = ({ id, name }: Workflow): string => `Run the “${name}” workflow. ${workflowTag(id)}`

const onDemandInstruction = ({ id, name }: Workflow): string =>
  `Run the “${name}” workflow on demand, from a chat. ${workflowRunTag(id)}`

export type CloudScheduleSpec =
  | { readonly kind: "interval"; readonly everyMinutes: number }
  | { readonly kind: "daily"; readonly atHour: number; readonly atMinute: number }
  | {
      readonly kind: "weekly"
      readonly atHour: number
      readonly atMinute: number
      /** Monday is 0, and stands for none. */
      readonly weekdays: readonly number[]
    }
  | { readonly kind: "app"; readonly appTriggers: readonly AppTrigger[] }

export const scheduledRoutinePayload = (
  workflow: Workflow,
  context: AutomationContext,
  schedule: CloudScheduleSpec,
): CloudRoutine => ({
  ...automationBody(workflow, context),
  instruction: scheduledInstruction(workflow),
  enabled: true,
  ...triggerFields(schedule),
})

function triggerFields(schedule: CloudScheduleSpec): Partial<CloudRoutine> {
  if (schedule.kind === "app") return appTriggerFields(schedule.appTriggers)
  const trigger = { trigger_kind: "schedule", schedule_type: schedule.kind }
  if (schedule.kind === "interval") return { ...trigger, interval_minutes: clampInterval(schedule.everyMinutes) }
  const clock = { ...trigger, at_hour: schedule.atHour, at_minute: schedule.atMinute }
  return schedule.kind === "daily" ? clock : { ...clock, weekdays: someWeekdays(schedule.weekdays) }
}

export const someWeekdays = (days: readonly number[]): readonly number[] => (days.length > 0 ? days : [0])

/** A run may use the apps whose events start it. */
export function appTriggerFields(
  triggers: readonly AppTrigger[],
  attached: readonly string[] = [],
): Pick<CloudRoutine, "trigger_kind" | "app_triggers" | "attached_apps"> {
  return {
    trigger_kind: "app",
    app_triggers: triggers.map(({ toolkit, trigger_type, name }) => ({ toolkit, trigger_type, name: name ?? null })),
    attached_apps: [...new Set([...attached, ...triggers.map(({ toolkit }) => toolkit)])],
  }
}

/** Switched off: it is there to be started from a chat or a phone, under the limits of the scheduled one. */
export const manualRoutinePayload = (
  workflow: Workflow,
  context: AutomationContext,
  scheduled: StoredCloudRoutine | undefined,
): CloudRoutine => ({
  ...automationBody(workflow, context),
  instruction: onDemandInstruction(workflow),
  max_cost_credits_per_run: scheduled?.max_cost_credits_per_run ?? null,
  attached_apps: scheduled?.attached_apps ?? [],
})

// ---- the automations of a workflow ----

type Automations = readonly StoredCloudRoutine[]

export const routinesForWorkflow = (automations: Automations, workflowId: string): Automations =>
  automations.filter((automation) => automation.workflow_json && workflowTagOf(automation) === workflowId)

export const routineForWorkflow = (automations: Automations, workflowId: string): StoredCloudRoutine | undefined =>
  routinesForWorkflow(automations, workflowId)[0]

export const routinesRunningWorkflow = (automations: Automations, workflowId: string): Automations =>
  automations.filter(({ instruction }) => instruction?.includes(workflowRunTag(workflowId)))

export const routinesLinkedToWorkflow = (automations: Automations, workflowId: string): Automations => [
  ...routinesForWorkflow(automations, workflowId),
  ...routinesRunningWorkflow(automations, workflowId),
]
