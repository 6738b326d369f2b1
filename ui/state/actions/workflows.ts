import type { HostResult } from "../../../common/records/account.ts"
import type { PlaybookInput, Workflow } from "../../../common/records/automation.ts"
import type { Slice } from "../slice.ts"

export interface WorkflowActions {
  loadWorkflows: () => Promise<void>
  /** The workflow stays in the list when it could not be stored, so that the user can save again. */
  saveWorkflow: (workflow: Workflow) => Promise<HostResult>
  deleteWorkflow: (workflowId: string) => Promise<void>
  /** Deletes the stored copy, so that a built-in workflow of the same id shows again. */
  resetWorkflow: (workflowId: string) => Promise<void>
  refreshWorkflowSchedules: () => Promise<void>
  loadPlaybooks: () => Promise<void>
  createPlaybook: (playbook: PlaybookInput) => Promise<HostResult<{ id: string }>>
}

export const workflowActions: Slice<WorkflowActions> = () => ({}) as WorkflowActions
