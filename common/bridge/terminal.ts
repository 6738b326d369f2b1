import type { HostResult } from "../records/account.ts"
import type { RunningTerminal, TerminalOptions } from "../records/terminals.ts"
import { message, request, shapedRequest, subscription } from "./kinds.ts"

export const terminal = {
  terminal: {
    create: shapedRequest<
      (id: string, options?: TerminalOptions) => HostResult<{ id: string; shell?: string; reused?: true }>,
      [options: TerminalOptions & { readonly id: string }]
    >((id, options) => [{ ...options, id }]),
    /** For a page that was loaded again: it gets what all terminals print from now on, and first what they have printed. */
    resume: request<() => readonly RunningTerminal[]>(),
    write: message<[id: string, data: string]>(),
    /** The page is ready for more of what the terminal prints. */
    drawn: message<[id: string]>(),
    resize: message<[id: string, cols: number, rows: number]>(),
    kill: message<[id: string]>(),
    readBuffer: request<(id: string, tailChars?: number) => string>(),
    /** `isPast`: it was printed for an earlier page, which has answered what the terminal was asked in it. */
    onData: subscription<[id: string, text: string, isPast?: boolean]>(),
    onExit: subscription<[id: string, code: number]>(),
  },
}
