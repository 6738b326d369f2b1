import type { StageResult } from "../records/automation.ts"
import type { DashboardTemplate } from "../records/library.ts"
import { request, subscription } from "./kinds.ts"

export const templates = {
  templates: {
    list: request<() => readonly DashboardTemplate[]>(),
    read: request<(id: string) => string | null>(),
    add: request<() => { readonly ok: boolean; readonly added: readonly DashboardTemplate[] }>(),
    delete: request<(id: string) => boolean>(),
    stage: request<(ids: readonly string[], root: string) => StageResult>(),
  },
  onTemplatesChanged: subscription(),
}
