import type { Slice } from "../slice.ts"

export interface TerminalActions {
  createTerminal: (options?: {
    readonly cwd?: string
    readonly label?: string
    readonly initialCommand?: string
  }) => string
  /** A terminal in a git worktree of its own. Null when there is no folder to split. */
  createWorktreeTerminal: (options?: { readonly cwd?: string; readonly name?: string }) => Promise<string | null>
  closeTerminal: (terminalId: string) => void
  setTerminalLabel: (terminalId: string, label: string) => void
  moveTerminalTo: (terminalId: string, target: { readonly projectId: string; readonly groupId?: string | null }) => void
}

export const terminalActions: Slice<TerminalActions> = () => ({}) as TerminalActions
