import { asText } from "../../../common/json.ts"
import type { ToolResult } from "../../../common/records/tools.ts"
import { toolError } from "../../../common/tools/result.ts"
import { text, toolSchema } from "../../../common/tools/schema.ts"
import { withoutMiddle } from "../../../common/withoutMiddle.ts"
import { findSavedWorkflow, savedWorkflowList } from "../../engine/prompt/savedWorkflows.ts"
import type { PageTool, PageToolContext } from "../../engine/tools/pageTool.ts"
import { gateWithoutCards } from "../../engine/turn/chatReads.ts"
import { useAppStore } from "../../state/store.ts"
import { runWorkflowLocally, type WorkflowRunResult } from "./runWorkflow.ts"

export const WORKFLOW_OUTPUT_CHARS = 12_000
const PARTIAL_OUTPUT_CHARS = 2_000

export const runWorkflowSchema = toolSchema(
  "run_workflow",
  'Run one of the user\'s saved workflows now, on this machine, as part of this turn. A workflow is a stored chain of steps: an "llm" step is one instruction run on a model with the full agent tool loop, a "subagent" step fans out parallel sub-agents into one digest. Each step runs against the chat\'s working folder and feeds the next, and the final step\'s output comes back to you. Use it for a job that a saved workflow already describes. It is a local run: it takes as long as the chain takes and needs the app open. To make a workflow run unattended on a schedule, use schedule_workflow instead. Returns ok, workflow, output and file.',
  {
    "workflow*": text(
      'Which saved workflow to run — its exact name or id, from the "Saved workflows" list in your instructions (or list_workflows).',
    ),
    "input*": text(
      "The input handed to the first step (available to every step as {{input}}). Make it self-contained: the workflow's steps do NOT see this conversation.",
    ),
  },
)

export const runWorkflow: PageTool = {
  schemas: [runWorkflowSchema],
  async run(_name, args, { folder, run }: PageToolContext) {
    const { workflows } = useAppStore.getState()
    const requested = asText(args.workflow) || asText(args.name)
    const workflow = findSavedWorkflow(workflows, requested)
    if (!workflow) {
      const names = savedWorkflowList(workflows).map(({ id, name }) => `${name} (id ${id})`)
      return toolError(
        `No saved workflow matches "${requested}" (an ambiguous name matches nothing on purpose). Saved: ${names.join(", ") || "(none)"}`,
      )
    }
    const result = await runWorkflowLocally(workflow, inputOf(args.input), {
      folder,
      meta: run.meta,
      callbacks: run.callbacks,
      isAborted: run.isAborted,
      gateTool: gateWithoutCards(run.turn, folder),
    })
    return answerOf(result, workflow.name, workflow.steps.length)
  },
}

/** Some models hand several things over as an object. */
export const inputOf = (given: unknown): string =>
  typeof given === "object" && given ? JSON.stringify(given) : asText(given)

function answerOf({ ok, output, file, note, error }: WorkflowRunResult, workflow: string, steps: number): ToolResult {
  if (!ok) {
    const partial_output = withoutMiddle(output, PARTIAL_OUTPUT_CHARS) || undefined
    return {
      ok,
      result: JSON.stringify({ ok, workflow, error: error || "the workflow run failed", partial_output, note }),
    }
  }
  const where = file ? ` — the full text is in ${file}` : ""
  const truncated =
    output.length > WORKFLOW_OUTPUT_CHARS
      ? `Output truncated at ${WORKFLOW_OUTPUT_CHARS} characters${where}.`
      : undefined
  return {
    ok,
    result: JSON.stringify({
      ok,
      workflow,
      steps,
      file,
      note,
      output: output.slice(0, WORKFLOW_OUTPUT_CHARS),
      truncated,
    }),
  }
}
