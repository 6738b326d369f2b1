import type { Workflow } from "../records/automation.ts"
import { request, subscription } from "./kinds.ts"

export const workflows = {
  workflows: {
    list: request<() => readonly Workflow[]>(),
    save: request<(workflow: Workflow) => { readonly ok: boolean; readonly error?: string }>(),
    delete: request<(id: string) => boolean>(),
    /** A window has saved or deleted one. */
    onChanged: subscription<[]>(),
  },
}
