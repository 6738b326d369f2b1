import { nanoid } from "nanoid"
import { isRecord, type JsonRecord, listOf, recordOf } from "../../../common/json.ts"
import type { Workflow, WorkflowSchedule, WorkflowStep } from "../../../common/records/automation.ts"
import { quietly } from "../../state/quietly.ts"
import { useAppStore } from "../../state/store.ts"
import { listAutomations } from "../../state/workflowSchedules.ts"
import { type AssistantTool, type AssistantToolContext, textIn, unsavedEdits } from "../assistant/assistantTool.ts"
import { isByHand } from "../cloud/automationForm.ts"
import { automationContext, holdsOlderSteps, routineForWorkflow } from "../cloud/cloudRoutine.ts"
import { freeName } from "./freeName.ts"
import { filesOfOthers } from "./outputFiles.ts"
import {
  ASSISTANT_DEFAULT_MODEL,
  createWorkflowSchema,
  deleteWorkflowSchema,
  listWorkflowsSchema,
  runWorkflowHint,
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
      steps: steps.map(({ title, type, model, agents, outputVar, outputFile }) => ({
        title,
        type,
        ...(type === "llm" ? { model } : { agents: agents?.length ?? 0 }),
        output_var: outputVar,
        output_file: outputFile,
      })),
    })),
    note: `Create or update these with create_workflow. ${runWorkflowHint}, or offer the user a recurring cloud schedule with schedule_workflow.`,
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
  if (!existing && given.length === 0) {
    throw new Error("steps must be a non-empty array of {title, instructions} when creating a workflow.")
  }
  const steps = given.length > 0 ? withOwnFiles(given.map(buildStep), id) : existing!.steps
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
    warning: twin && twinWarning(twin),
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

function buildStep(given: unknown, index: number): WorkflowStep {
  const step = recordOf(given)
  const title = textIn(step, "title") || `Step ${index + 1}`
  const outputVar = textIn(step, "output_var")
  const outputFile = textIn(step, "output_file")
  const common = { title, maxRounds: STEP_ROUNDS, ...(outputVar && { outputVar }) }
  if (step.type !== "subagent" && !Array.isArray(step.agents)) {
    return {
      id: `llm_${nanoid(5)}`,
      type: "llm",
      ...common,
      model: modelNamed(textIn(step, "model")),
      instructions: textIn(step, "instructions"),
      ...(outputFile && { outputFile }),
    }
  }
  const sharedInstructions = textIn(step, "shared_instructions")
  return {
    id: `sub_${nanoid(5)}`,
    type: "subagent",
    ...common,
    agents: listOf(step.agents)
      .filter(isRecord)
      .map((agent, index) => ({
        id: `sa_${nanoid(5)}`,
        name: textIn(agent, "name") || `Agent ${index + 1}`,
        model: modelNamed(textIn(agent, "model")),
        instructions: textIn(agent, "instructions"),
      })),
    ...(sharedInstructions && { sharedInstructions }),
    ...(outputFile && { outputFile }),
  }
}

/** Each team writes its report, and none takes the place of another: workflows share a folder. */
function withOwnFiles(steps: readonly WorkflowStep[], workflowId: string): readonly WorkflowStep[] {
  const taken = [...filesOfOthers(workflowId), ...steps.map(({ outputFile }) => outputFile)]
  return steps.map((step) => {
    if (step.type === "llm" || step.outputFile) return step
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

/** A name that fits no model is no reason to refuse the workflow. */
function modelNamed(reference: string): string {
  const wanted = reference.toLowerCase()
  const row = useAppStore
    .getState()
    .models.find(({ id, orSlug, name }) => [id, orSlug, name].some((known) => known?.toLowerCase() === wanted))
  return row?.id ?? ASSISTANT_DEFAULT_MODEL
}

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
