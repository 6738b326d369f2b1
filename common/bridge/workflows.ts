import type { HostResult } from "../records/account.ts"
import type { Workflow } from "../records/automation.ts"
import { request, subscription } from "./kinds.ts"

export const workflows = {
  workflows: {
    list: request<() => readonly Workflow[]>(),
    save: request<(workflow: Workflow) => { readonly ok: boolean; readonly error?: string }>(),
    delete: request<(id: string) => boolean>(),
    /**
     * Writes the output of a step and answers where, and where that is `kept` which stood there and was not this
     * workflow's. `isByStep`: a step has changed that file itself. From then on it is left alone, and the output goes
     * beside it.
     */
    writeOutput:
      request<
        (
          workflowId: string,
          folder: string,
          path: string,
          content: string,
          isByStep: boolean,
        ) => HostResult<{ readonly path: string; readonly kept?: string }>
      >(),
    /** A run has ended that has written these files. */
    keepOutputs: request<(workflowId: string, folder: string, paths: readonly string[]) => void>(),
    /** A window has saved or deleted one. */
    onChanged: subscription<[]>(),
  },
}
