import type { HostResult } from "../records/account.ts"
import type { Playbook, PlaybookInput, StagedFiles } from "../records/automation.ts"
import { request } from "./kinds.ts"

export const playbooks = {
  listPlaybooks: request<() => readonly Playbook[]>(),
  readPlaybook: request<(id: string) => string | null>(),
  stagePlaybookAssets: request<(id: string, root: string) => StagedFiles>(),
  playbookAssets: request<(id: string) => readonly { readonly name: string; readonly bytes: number }[]>(),
  createPlaybook:
    request<
      (playbook: PlaybookInput) => HostResult<{ id: string; slug: string; name: string; files: readonly string[] }>
    >(),
}
