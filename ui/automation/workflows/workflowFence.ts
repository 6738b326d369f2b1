import { asText, isRecord } from "../../../common/json.ts"
import type { Workflow } from "../../../common/records/automation.ts"
import type { MessageSegment } from "../../../common/records/chat.ts"
import { withoutMiddle } from "../../../common/withoutMiddle.ts"
import { takeFirstFence } from "../../engine/fences/fencedBlocks.ts"
import { savedWorkflowLine, savedWorkflowList } from "../../engine/prompt/savedWorkflows.ts"
import type { WorkflowRunResult } from "./runWorkflow.ts"
import { inputOf, WORKFLOW_OUTPUT_CHARS } from "./runWorkflowTool.ts"

/** By it a command-line agent has a workflow run, because it cannot call the application's tools. */
const RUN_WORKFLOW_FENCE = "pmr-run-workflow"

/** Teaches the fence and lists the workflows; "" without any. */
export function savedWorkflowsFencePromptSection(workflows: readonly Workflow[]): string {
  const runnable = savedWorkflowList(workflows)
  if (runnable.length === 0) return ""
  return [
    "## Saved workflows (Pelmora)",
    "The user has saved the workflows below, stored chains of steps already tuned for a recurring job. When the request matches one, run it rather than improvising the same chain: emit a fence EXACTLY in this shape as the LAST thing in your message, then END your turn -",
    `\`\`\`${RUN_WORKFLOW_FENCE}`,
    JSON.stringify({
      workflow: "<exact name or id below>",
      input: "<self-contained input for the first step>",
    }),
    "```",
    "Pelmora runs the chain locally in this working folder and sends its final output back to you as the next message (a <workflow_result> block) - continue from there. At most ONE per message. The steps do not see this conversation, so put everything they need into `input`.",
    "",
    ...runnable.map(savedWorkflowLine),
  ].join("\n")
}

interface RunWorkflowRequest {
  /** Name or id. */
  readonly workflow: string
  readonly input: string
}

export function extractRunWorkflowFence(segments: readonly MessageSegment[]) {
  return takeFirstFence(segments, RUN_WORKFLOW_FENCE, readRequest)
}

function readRequest(body: unknown): RunWorkflowRequest | null {
  if (!isRecord(body)) return null
  const workflow = asText(body.workflow ?? body.name).trim()
  return workflow ? { workflow, input: inputOf(body.input ?? body.prompt) } : null
}

export function workflowResultBlock(workflow: string, { ok, output, file, note, error }: WorkflowRunResult): string {
  const place = file ? ` file=${JSON.stringify(file)}` : ""
  const body = ok
    ? withoutMiddle(output || "(the workflow produced no output)", WORKFLOW_OUTPUT_CHARS)
    : `error: ${error || "the workflow run failed"}`
  const written = file ? ` (also written to ${file} in the working folder)` : ""
  const told = note ? ` ${note}` : ""
  return `<workflow_result workflow=${JSON.stringify(workflow)} ok="${ok}"${place}>
${body}
</workflow_result>

${
  ok
    ? `The workflow you asked for has run locally and its final output is above${written}.${told} Continue the task using it; do not run the same workflow again.`
    : `That workflow could not be run - continue without it, or tell the user what failed.${told}`
}`
}
