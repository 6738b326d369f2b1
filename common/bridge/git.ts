import type { HostResult } from "../records/account.ts"
import type { GitWorktree, WorktreeStatus } from "../records/terminals.ts"
import { request } from "./kinds.ts"

export type RemovedWorktree =
  | {
      readonly ok: true
      readonly branch: string | null
      readonly keptBranch: true
      /** Git could not remove it, so its folder was deleted. */
      readonly viaPrune?: true
    }
  | {
      readonly ok: false
      readonly error: string
      readonly dirty?: number
      readonly branch?: string | null
      readonly needsConfirm?: true
      /** All of it is in commits that exist nowhere else. */
      readonly isCommitted?: boolean
    }

export const git = {
  git: {
    isRepo: request<(folder: string) => boolean>(),
    worktrees:
      request<
        (
          folder: string,
        ) =>
          | { readonly ok: true; readonly root: string; readonly worktrees: readonly GitWorktree[] }
          | { readonly ok: false; readonly error: string; readonly worktrees: readonly [] }
      >(),
    createWorktree:
      request<(folder: string, name: string) => HostResult<{ path: string; branch: string; root: string }>>(),
    removeWorktree: request<(folder: string, options?: { readonly force?: boolean }) => RemovedWorktree>(),
    status: request<(folder: string) => HostResult<WorktreeStatus>>(),
    diff: request<(folder: string, maxChars?: number) => HostResult<{ diff: string; truncated: boolean }>>(),
  },
}
