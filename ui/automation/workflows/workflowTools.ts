import { nanoid } from "nanoid"
import { freeName } from "../../../common/freeName.ts"
import { asText, isRecord, type JsonRecord, listOf, recordOf } from "../../../common/json.ts"
import type { Workflow, WorkflowHelper, WorkflowSchedule, WorkflowStep } from "../../../common/records/automation.ts"
import { stepInstructions } from "../../../common/workflows.ts"
import { quietly } from "../../state/quietly.ts"
import { useAppStore } from "../../state/store.ts"
import { listAutomations } from "../../state/workflowSchedules.ts"
import {
  type AssistantTool,
  type AssistantToolContext,
  modelNamed,
  quoted,
  textIn,
  unsavedEdits,
} from "../assistant/assistantTool.ts"
import { isByHand } from "../cloud/automationForm.ts"
import { automationContext, holdsOlderSteps, routineForWorkflow } from "../cloud/cloudRoutine.ts"
import { filesOfOthers } from "./outputFiles.ts"
import {
  ASSISTANT_DEFAULT_MODEL,
  createWorkflowSchema,
  deleteWorkflowSchema,
  listWorkflowsSchema,
  runWorkflowHint,
  STEP_TYPES,
  scheduledRunsHint,
  scheduleWorkflowSchema,
} from "./workflowToolSchemas.ts"

const STEP_ROUNDS = 8

/** Lets every chat's agent keep the user's workflows. */
export const workflowTools: readonly AssistantTool[] = [
  { schema: listWorkflowsSchema, run: listWorkflows },
  { schema: createWorkflowSchema, run: createWorkflow },
  { schema: scheduleWorkflowSchema, run: scheduleWorkflow },
  { schema: deleteWorkflowSchema, run: deleteWorkflow },
]

const savedWorkflow = (id: string) => useAppStore.getState().workflows.find((workflow) => workflow.id === id)

async function listWorkflows(): Promise<JsonRecord> {
  await useAppStore.getState().refreshWorkflowSchedules()
  const { workflows, workflowSchedules } = useAppStore.getState()
  return {
    count: workflows.length,
    workflows: workflows.map(({ id, name, description, whenToUse, steps }) => ({
      id,
      name,
      description: description || undefined,
      when_to_use: whenToUse,
      schedule: scheduleText(workflowSchedules[id]),
      steps: steps.map(listedStep),
    })),
    note: `Create or update these with create_workflow. ${runWorkflowHint}, or offer the user a recurring cloud schedule with schedule_workflow.`,
  }
}

/** As create_workflow takes it. */
function listedStep(step: WorkflowStep): JsonRecord {
  const { title, type, outputVar, outputFile, requiresApproval, docPermissions } = step
  return {
    title,
    type,
    ...listedTask(step),
    output_var: outputVar,
    output_file: outputFile,
    waits_for_approval: requiresApproval || undefined,
    only_documents: docPermissions?.confine
      ? { read: docPermissions.readIds, edit: docPermissions.editIds }
      : undefined,
  }
}

function listedTask(step: WorkflowStep): JsonRecord {
  const { model, agents = [], sharedInstructions } = step
  if (step.type === "llm") return { model, instructions: stepInstructions(step) }
  step.type satisfies "subagent"
  return {
    agents: agents.map(({ name, model, instructions }) => ({ name, model, instructions })),
    shared_instructions: sharedInstructions,
  }
}

const scheduleText = (schedule: WorkflowSchedule | undefined): string | undefined =>
  schedule?.label && `${schedule.label}${schedule.paused ? " (switched off)" : ""}`

async function createWorkflow(args: JsonRecord, { pushCard }: AssistantToolContext): Promise<JsonRecord> {
  const id = textIn(args, "id")
  const existing = savedWorkflow(id)
  if (id && !existing) {
    throw new Error(`No workflow with id "${id}" - call list_workflows for valid ids, or omit id to create a new one.`)
  }
  const name = textIn(args, "name") || existing?.name
  if (!name) throw new Error("name is required when creating a workflow.")
  const given = listOf(args.steps)
  const strange = given.map((step) => asText(recordOf(step).type)).find((type) => type && !STEP_TYPES.includes(type))
  if (strange) throw new Error(`A step's type is one of ${STEP_TYPES.join(", ")} (got "${strange}").`)
  if (!existing && given.length === 0) {
    throw new Error("steps must be a non-empty array of {title, instructions} when creating a workflow.")
  }
  const before = existing?.steps ?? []
  const formers = formersOf(given.map(namedStep), before.map(savedStep), before)
  const built = given.map((step, index) => buildStep(recordOf(step), index, formers[index]))
  const steps = built.length > 0 ? withOwnFiles(built, existing) : before
  const dropped = built.length > 0 ? before.filter((step) => isGuarded(step) && !formers.includes(step)) : []
  const problem = given.length > 0 ? stepProblem(steps) : undefined
  if (problem) throw new Error(problem)

  const twin = existing ? undefined : useAppStore.getState().workflows.find((other) => isSameName(other.name, name))
  const whenToUse = textIn(args, "when_to_use") || existing?.whenToUse
  const workflow: Workflow = {
    id: existing?.id ?? `wf_${nanoid(8)}`,
    name,
    description: textIn(args, "description") || existing?.description || "",
    ...(whenToUse && { whenToUse }),
    steps,
    ...(existing?.createdAt && { createdAt: existing.createdAt }),
  }
  const saved = await useAppStore.getState().saveWorkflow(workflow)
  const action = existing ? "updated" : "created"
  const stepTitles = steps.map(({ title }) => title)
  pushCard({ type: "workflow", workflowId: workflow.id, name, action, stepTitles })
  return {
    id: workflow.id,
    action,
    name,
    steps: steps.length,
    warning: twin ? twinWarning(twin) : dropped.length > 0 ? droppedWarning(dropped) : undefined,
    schedule: existing && (await isScheduleBehind(workflow)) ? OLDER_STEPS : undefined,
    note: saved.ok
      ? `Saved. The card opens it in the Workflows tab. ${runWorkflowHint} — using this id; to make it run unattended on a schedule, call schedule_workflow with this id.`
      : `It is in the Workflows tab, but could not be written to disk yet (${saved.error}). Tell the user to press Save there.`,
  }
}

const OLDER_STEPS =
  "This workflow is scheduled, and its scheduled runs still do the OLDER steps. Tell the user: the schedule takes the new ones over when they press “Save automation” on this workflow in the Workflows tab, or confirm the card of schedule_workflow, in which they pick the time again."

async function isScheduleBehind(workflow: Workflow): Promise<boolean> {
  const state = useAppStore.getState()
  const automations = state.account ? await quietly(listAutomations()) : undefined
  const automation = routineForWorkflow(automations ?? [], workflow.id)
  return (
    automation !== undefined && !isByHand(automation) && holdsOlderSteps(automation, workflow, automationContext(state))
  )
}

const isSameName = (a: string, b: string) => a.trim().toLowerCase() === b.trim().toLowerCase()
const twinWarning = ({ id, name }: Workflow) =>
  `A workflow named "${name}" already exists (id ${id}) - pass its id to update it if this was meant to be the same one.`

/** What tells steps and helpers apart. */
interface Described {
  readonly name: string
  readonly text: string
}

const namedStep = (step: unknown): Described => ({
  name: textIn(recordOf(step), "title"),
  text: textIn(recordOf(step), "instructions"),
})
const savedStep = (step: WorkflowStep): Described => ({ name: step.title, text: stepInstructions(step).trim() })
const namedHelper = (helper: JsonRecord): Described => ({
  name: textIn(helper, "name"),
  text: textIn(helper, "instructions"),
})

/**
 * What each given thing was before, and so keeps what the call doesn't name: the one with its name, else with its text,
 * else the one at its place.
 */
function formersOf<Item>(
  given: readonly Described[],
  saved: readonly Described[],
  before: readonly Item[],
): readonly (Item | undefined)[] {
  const hasName = (a: Described, b: Described) => a.name !== "" && isSameName(a.name, b.name)
  const hasText = (a: Described, b: Described) => a.text !== "" && a.text === b.text
  const found = new Map<number, number>()
  const rules: readonly ((a: Described, b: Described, isAtPlace: boolean) => boolean)[] = [
    // New steps are all called "Step" in the builder.
    (a, b) => hasName(a, b) && hasText(a, b),
    hasName,
    hasText,
    (_a, _b, isAtPlace) => isAtPlace,
  ]
  for (const fits of rules)
    given.forEach((wanted, index) => {
      if (found.has(index)) return
      const taken = [...found.values()]
      const place = saved.findIndex((one, at) => !taken.includes(at) && fits(wanted, one, at === index))
      if (place >= 0) found.set(index, place)
    })
  return given.map((_, index) => before[found.get(index) ?? -1])
}

function buildStep(step: JsonRecord, index: number, former: WorkflowStep | undefined): WorkflowStep {
  const title = textIn(step, "title") || former?.title || `Step ${index + 1}`
  const instructions = textIn(step, "instructions")
  const isTeam =
    step.type === "subagent" ||
    Array.isArray(step.agents) ||
    (!step.type && !instructions && former?.type === "subagent")
  const type = isTeam ? "subagent" : "llm"
  const common = {
    id: `${isTeam ? "sub" : "llm"}_${nanoid(5)}`,
    ...(former ? keptFields(former, type) : { maxRounds: STEP_ROUNDS }),
    title,
    type,
    ...(step.output_var != null && { outputVar: textIn(step, "output_var") || undefined }),
    ...(step.output_file != null && { outputFile: textIn(step, "output_file") || undefined }),
  } as const
  if (!isTeam) {
    return {
      ...common,
      model: modelOf(step, former?.model),
      instructions: instructions || (former ? stepInstructions(former) : ""),
    }
  }
  const sharedInstructions = textIn(step, "shared_instructions")
  const helpers = former?.agents ?? []
  const agents = listOf(step.agents).filter(isRecord)
  const formers = formersOf(
    agents.map(namedHelper),
    helpers.map(({ name, instructions }) => ({ name, text: instructions.trim() })),
    helpers,
  )
  return {
    ...common,
    agents: agents.length > 0 ? agents.map((agent, at) => buildHelper(agent, at, formers[at])) : helpers,
    ...(sharedInstructions && { sharedInstructions }),
  }
}

const buildHelper = (given: JsonRecord, index: number, former: WorkflowHelper | undefined): WorkflowHelper => ({
  id: `sa_${nanoid(5)}`,
  ...former,
  name: textIn(given, "name") || former?.name || `Agent ${index + 1}`,
  model: modelOf(given, former?.model),
  instructions: textIn(given, "instructions") || former?.instructions || "",
})

/** Left out, it stays what it was. */
function modelOf(given: JsonRecord, former = ASSISTANT_DEFAULT_MODEL): string {
  const reference = textIn(given, "model")
  return !reference || reference === former ? former : modelNamed(reference, useAppStore.getState())
}

/** The user wants to see what it gives, or keeps documents from it. */
const isGuarded = ({ requiresApproval, docPermissions }: WorkflowStep): boolean =>
  requiresApproval === true || docPermissions?.confine === true

const droppedWarning = (steps: readonly WorkflowStep[]): string =>
  `Gone with their steps are the approval or the limit to some documents that the user had set for ${quoted(steps.map(({ title }) => title))}. Tell the user.`

/** All of them, or those that a step of another type has too. */
function keptFields(former: WorkflowStep, type: WorkflowStep["type"]): Partial<WorkflowStep> {
  if (former.type === type) return former
  const { maxRounds, outputVar, outputFile, requiresApproval, docPermissions } = former
  return { maxRounds, outputVar, outputFile, requiresApproval, docPermissions }
}

/** Each new team writes its report, and none takes the place of another: workflows share a folder. */
function withOwnFiles(steps: readonly WorkflowStep[], existing: Workflow | undefined): readonly WorkflowStep[] {
  const taken = [...filesOfOthers(existing?.id ?? ""), ...steps.map(({ outputFile }) => outputFile)]
  return steps.map((step) => {
    const wasThere = existing?.steps.some(({ id }) => id === step.id)
    if (step.type === "llm" || step.outputFile || wasThere) return step
    step.type satisfies "subagent"
    const outputFile = freeName(`_wf/${slugOf(step.title)}.md`, taken)
    taken.push(outputFile)
    return { ...step, outputFile }
  })
}

const slugOf = (title: string): string =>
  title
    .toLowerCase()
    .replace(/[^a-z0-9]+/g, "-")
    .replace(/^-|-$/g, "") || "step"

function stepProblem(steps: readonly WorkflowStep[]): string | undefined {
  const find = (isBroken: (step: WorkflowStep) => boolean) => {
    const index = steps.findIndex(isBroken)
    return index < 0 ? undefined : `Step ${index + 1} ("${steps[index]!.title}")`
  }
  const silent = find(({ type, instructions }) => type === "llm" && !instructions)
  if (silent) return `${silent} has no instructions - every llm step needs instructions.`
  const idle = find(({ type, agents = [] }) => {
    return type === "subagent" && (agents.length === 0 || agents.some(({ instructions }) => !instructions))
  })
  return idle && `${idle} is a subagent step but has no helpers, or a helper is missing instructions.`
}

function scheduleWorkflow(args: JsonRecord, { pushCard }: AssistantToolContext): JsonRecord {
  const workflowId = textIn(args, "workflow_id")
  const workflow = savedWorkflow(workflowId)
  if (!workflow) {
    throw new Error(
      `No workflow with id "${workflowId}". Create one with create_workflow, or list them with list_workflows.`,
    )
  }
  const { name } = workflow
  const note = textIn(args, "note")
  pushCard({ type: "workflow_setup", workflowId, name, ...(note && { note }) })
  return {
    workflow: name,
    shown: true,
    note: `A scheduling card is now in your dock. The USER picks a schedule or app trigger and confirms there - the automation is created only when they do. Do NOT claim it is scheduled yet; tell them to configure it in the card. A spending limit is not set there but afterwards in the Workflows tab, under Run automatically. ${scheduledRunsHint}`,
  }
}

async function deleteWorkflow(args: JsonRecord): Promise<JsonRecord> {
  const id = textIn(args, "workflow_id")
  const workflow = savedWorkflow(id)
  if (!workflow) throw new Error(`No workflow with id "${id}" - call list_workflows for valid ids.`)
  const { deleteWorkflow: remove, loadWorkflows, unsaved } = useAppStore.getState()
  if (`workflow:${id}` in unsaved) throw new Error(unsavedEdits(workflow.name))
  const removed = await remove(id)
  if (!removed.ok) throw new Error(removed.error)
  await loadWorkflows()
  if (savedWorkflow(id)) throw new Error(`"${workflow.name}" could not be deleted from disk, so it is still there.`)
  return {
    deleted: id,
    name: workflow.name,
    note: "Gone from the Workflows tab, along with any cloud automation scheduled off it. This cannot be undone.",
  }
}
