import { nanoid } from "nanoid"
import { freeName } from "../../../common/freeName.ts"
import type { Workflow, WorkflowHelper, WorkflowStep } from "../../../common/records/automation.ts"
import { DEFAULT_MERGE_MODEL, stepInstructions, WORKFLOW_SUBAGENT_DEFAULT_MODEL } from "../../../common/workflows.ts"
import { filesOfOthers } from "../workflows/outputFiles.ts"

const DEFAULT_STEP_MODEL = DEFAULT_MERGE_MODEL

const ID_LENGTH = 5

export const newLlmStep = (): WorkflowStep => ({
  id: `llm_${nanoid(ID_LENGTH)}`,
  type: "llm",
  title: "Step",
  model: DEFAULT_STEP_MODEL,
  instructions: "",
  maxRounds: 8,
})

/** Its report has a name of its own among these steps, and a file that no workflow writes. */
export const newSubagentStep = ({ id, steps }: Pick<Workflow, "id" | "steps">): WorkflowStep => ({
  id: `sa_${nanoid(ID_LENGTH)}`,
  type: "subagent",
  title: "Look into it",
  agents: [newHelper(1)],
  maxRounds: 6,
  outputFile: freeName("_research/digest.md", [...filesOfOthers(id), ...steps.map(({ outputFile }) => outputFile)]),
  outputVar: freeName(
    "digest",
    steps.map(({ outputVar }) => outputVar),
    "_",
  ),
  synthesize: false,
})

/** `position` counts from 1. */
export const newHelper = (position: number): WorkflowHelper => ({
  id: nanoid(ID_LENGTH),
  name: `Helper ${position}`,
  model: WORKFLOW_SUBAGENT_DEFAULT_MODEL,
  instructions: "",
})

/** Whether removing the step would take away what somebody wrote. */
export function hasInstructions(step: WorkflowStep): boolean {
  if (step.type === "llm") return Boolean(stepInstructions(step).trim())
  step.type satisfies "subagent"
  const texts = [step.sharedInstructions, ...(step.agents ?? []).map(({ instructions }) => instructions)]
  return texts.some((text) => text?.trim())
}
