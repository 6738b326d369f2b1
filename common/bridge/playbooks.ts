import type { HostResult } from "../records/account.ts"
import type { Playbook, PlaybookAsset, PlaybookDraft, StageResult } from "../records/automation.ts"
import { request } from "./kinds.ts"

export const playbooks = {
  listPlaybooks: request<() => readonly Playbook[]>(),
  readPlaybook: request<(id: string) => string | null>(),
  stagePlaybookAssets: request<(id: string, root: string) => StageResult>(),
  playbookAssets: request<(id: string) => readonly PlaybookAsset[]>(),
  createPlaybook:
    request<
      (playbook: PlaybookDraft) => HostResult<{ id: string; slug: string; name: string; files: readonly string[] }>
    >(),
}
