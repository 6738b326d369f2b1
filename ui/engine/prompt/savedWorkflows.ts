import { countOf } from "../../../common/countOf.ts"
import type { Workflow } from "../../../common/records/automation.ts"

/** Those that can be run. */
export const savedWorkflowList = (workflows: readonly Workflow[]): readonly Workflow[] =>
  workflows.filter(({ steps }) => steps.length > 0)

/** By id, name or the beginning of a name. What fits several workflows finds none, so that the wrong one never runs. */
export function findSavedWorkflow(workflows: readonly Workflow[], requested: string): Workflow | undefined {
  const wanted = requested.trim()
  if (!wanted) return undefined
  const runnable = savedWorkflowList(workflows)
  const byId = runnable.find(({ id }) => id === wanted)
  if (byId) return byId
  const lower = wanted.toLowerCase()
  const nameOf = ({ name }: Workflow) => name.trim().toLowerCase()
  const named = runnable.filter((workflow) => nameOf(workflow) === lower)
  const found = named.length > 0 ? named : runnable.filter((workflow) => nameOf(workflow).startsWith(lower))
  return found.length === 1 ? found[0] : undefined
}

/** Tells the agent which workflows there are; "" without any. */
export function savedWorkflowsPromptSection(workflows: readonly Workflow[]): string {
  const runnable = savedWorkflowList(workflows)
  if (runnable.length === 0) return ""
  return [
    "## Saved workflows",
    "The user has saved the workflows below in their Workflows tab, each a stored chain of steps already tuned for a recurring job. When a request matches one, run it with run_workflow({workflow, input}) instead of improvising the same chain. It runs here, on this machine, in the chat's working folder, and the final step's output comes back as the tool result.",
    "You can also reshape the set: list_workflows for the full step detail, create_workflow to save a new one (or update one by id) when the user describes a repeatable multi-step process, and schedule_workflow to offer a card for running one automatically in the cloud.",
    "",
    ...runnable.map(savedWorkflowLine),
  ].join("\n")
}

export function savedWorkflowLine({ id, name, description, whenToUse, steps }: Workflow): string {
  const about = [description, whenToUse && `Use when: ${whenToUse}`].filter(Boolean).join(" ")
  return `- ${name} (id: ${id}, ${countOf(steps.length, "step")})${about && ` — ${about}`}`
}
