import { normalize } from "node:path"
import type { HostResult } from "../../../common/records/account.ts"
import type { GitWorktree, WorktreeStatus } from "../../../common/records/terminals.ts"
import { isFolder } from "../../files/answering.ts"
import { git } from "./git.ts"

const MAX_LISTED_FILES = 50

/** Null outside any repository. */
export async function repoRoot(folder: string): Promise<string | null> {
  if (!folder || !(await isFolder(folder).catch(() => false))) return null
  const { ok, output } = await git(["rev-parse", "--show-toplevel"], folder)
  return ok && output.trim() ? normalize(output.trim()) : null
}

export async function listWorktrees(
  folder: string,
): Promise<
  | { readonly ok: true; readonly root: string; readonly worktrees: readonly GitWorktree[] }
  | { readonly ok: false; readonly error: string; readonly worktrees: readonly [] }
> {
  const root = await repoRoot(folder)
  if (!root) return { ok: false, error: "not a git repository", worktrees: [] }
  const { ok, output, errors } = await git(["worktree", "list", "--porcelain"], root)
  if (!ok) return { ok, error: errors || "git worktree list failed", worktrees: [] }
  return { ok, root, worktrees: parseWorktreeList(output) }
}

/** Git lists the main worktree first. */
function parseWorktreeList(text: string): GitWorktree[] {
  const blocks = text.split(/^worktree /m).slice(1)
  return blocks.map((block, index) => {
    const [path = "", ...lines] = block.split(/\r?\n/)
    const branch = lines.find((line) => line.startsWith("branch "))
    return {
      path: normalize(path.trim()),
      branch: branch ? branch.slice("branch ".length).replace(/^refs\/heads\//, "") : null,
      bare: lines.includes("bare"),
      detached: lines.includes("detached"),
      main: index === 0,
    }
  })
}

export async function statusOf(folder: string): Promise<HostResult<WorktreeStatus>> {
  // Settings of the user may hide new files, and then they would count as none.
  const status = await git(["status", "--porcelain=v1", "--untracked-files=normal"], folder)
  if (!status.ok) return { ok: false, error: status.errors || "git status failed" }
  const lines = status.output.split(/\r?\n/).filter(Boolean)
  const [branch, summary] = await Promise.all([
    git(["rev-parse", "--abbrev-ref", "HEAD"], folder),
    git(["diff", "--shortstat", "HEAD"], folder),
  ])
  return {
    ok: true,
    branch: branch.ok ? branch.output.trim() : null,
    dirty: lines.length,
    files: lines.slice(0, MAX_LISTED_FILES).map((line) => ({ state: line.slice(0, 2).trim(), path: line.slice(3) })),
    shortstat: summary.ok ? summary.output.trim() : "",
  }
}

/** What was changed since the last commit. */
export async function diffOf(
  folder: string,
  maxChars = 200_000,
): Promise<HostResult<{ diff: string; truncated: boolean }>> {
  const { ok, output, errors } = await git(["diff", "HEAD"], folder, 60_000)
  if (!ok) return { ok, error: errors || "git diff failed" }
  return { ok, diff: output.slice(0, maxChars), truncated: output.length > maxChars }
}
