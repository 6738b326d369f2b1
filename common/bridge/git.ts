import type { HostResult } from "../records/account.ts"
import type { GitWorktree } from "../records/terminals.ts"
import { request } from "./kinds.ts"

export type RemovedWorktree =
  | { readonly ok: true; readonly branch?: string; readonly keptBranch?: true }
  | {
      readonly ok: false
      readonly error: string
      readonly dirty?: number
      readonly branch?: string
      readonly needsConfirm?: true
    }

export const git = {
  git: {
    isRepo: request<(folder: string) => boolean>(),
    worktrees: request<(folder: string) => readonly GitWorktree[]>(),
    createWorktree:
      request<(folder: string, name: string) => HostResult<{ path: string; branch: string; root: string }>>(),
    removeWorktree: request<(folder: string, options?: { readonly force?: boolean }) => RemovedWorktree>(),
    status: request<(folder: string) => Readonly<Record<string, unknown>>>(),
    diff: request<(folder: string, maxChars?: number) => Readonly<Record<string, unknown>>>(),
  },
}
