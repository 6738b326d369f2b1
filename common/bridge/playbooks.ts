import type { HostResult } from "../records/account.ts"
import type { Playbook, PlaybookDraft, StageResult } from "../records/automation.ts"
import { request } from "./kinds.ts"

export const playbooks = {
  listPlaybooks: request<() => readonly Playbook[]>(),
  readPlaybook: request<(id: string) => string | null>(),
  stagePlaybookAssets: request<(id: string, root: string) => StageResult>(),
  playbookAssets: request<(id: string) => readonly { readonly name: string; readonly bytes: number }[]>(),
  createPlaybook:
    request<
      (playbook: PlaybookDraft) => HostResult<{ id: string; slug: string; name: string; files: readonly string[] }>
    >(),
}
