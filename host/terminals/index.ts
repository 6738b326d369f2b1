/**
 * The shells behind the terminal tiles (terminals.ts), and git worktrees, so that parallel terminals do not undo each
 * other's work (worktrees/). To a terminal a worktree is a folder like any other.
 */
import type { Host } from "../host.ts"
import { createTerminals } from "./terminals.ts"
import { createWorktree } from "./worktrees/createWorktree.ts"
import { diffOf, listWorktrees, repoRoot, statusOf } from "./worktrees/inspect.ts"
import { removeWorktree } from "./worktrees/removeWorktree.ts"

export function register(host: Host): void {
  const terminals = createTerminals(host)
  host.handleFrom("terminal.create", terminals.create)
  host.handleFrom("terminal.resume", terminals.resume)
  host.listen("terminal.write", terminals.write)
  host.listen("terminal.drawn", terminals.drawn)
  host.listen("terminal.resize", terminals.resize)
  host.listen("terminal.kill", terminals.kill)
  host.handle("terminal.readBuffer", terminals.readBuffer)
  host.onQuit(terminals.killAllTerminals)

  // Never inside the user's repository.
  const worktreesRoot = () => host.dataFile("worktrees")
  host.handle("git.isRepo", async (folder) => (await repoRoot(folder)) !== null)
  host.handle("git.worktrees", listWorktrees)
  host.handle("git.createWorktree", (folder, name) => createWorktree(worktreesRoot(), folder, name))
  host.handle("git.removeWorktree", (folder, options) => removeWorktree(worktreesRoot(), folder, options ?? {}))
  host.handle("git.status", statusOf)
  host.handle("git.diff", diffOf)
}
