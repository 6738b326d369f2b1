import type { HostResult } from "../records/account.ts"
import type { Workflow } from "../records/automation.ts"
import { request, subscription } from "./kinds.ts"

export const workflows = {
  workflows: {
    list: request<() => readonly Workflow[]>(),
    save: request<(workflow: Workflow) => { readonly ok: boolean; readonly error?: string }>(),
    delete: request<(id: string) => boolean>(),
    /** Writes the output of a step, beside a file that holds something else than the last run's. Answers where. */
    writeOutput:
      request<
        (workflowId: string, folder: string, path: string, content: string) => HostResult<{ readonly path: string }>
      >(),
    /** A run has ended that has written these files. */
    keepOutputs: request<(workflowId: string, folder: string, paths: readonly string[]) => void>(),
    /** A window has saved or deleted one. */
    onChanged: subscription<[]>(),
  },
}
