import type { HostResult } from "../records/account.ts"
import type { TerminalOptions } from "../records/terminals.ts"
import { message, request, shapedRequest, subscription } from "./kinds.ts"

export const terminal = {
  terminal: {
    create: shapedRequest<
      (id: string, options?: TerminalOptions) => HostResult<{ id: string; shell?: string; reused?: true }>,
      [options: TerminalOptions & { readonly id: string }]
    >((id, options) => [{ ...options, id }]),
    write: message<[id: string, data: string]>(),
    resize: message<[id: string, cols: number, rows: number]>(),
    kill: message<[id: string]>(),
    readBuffer: request<(id: string, tailChars?: number) => string>(),
    onData: subscription<[id: string, text: string]>(),
    onExit: subscription<[id: string, code: number]>(),
  },
}
