import type { Workflow } from "../records/automation.ts"
import { request } from "./kinds.ts"

export const workflows = {
  workflows: {
    list: request<() => readonly Workflow[]>(),
    save: request<(workflow: Workflow) => { readonly ok: boolean; readonly error?: string }>(),
    delete: request<(id: string) => boolean>(),
  },
}
