import type { HostResult } from "../records/account.ts"
import type { McpServerInput, McpServerStatus } from "../records/credentials.ts"
import type { ToolSchema } from "../records/models.ts"
import type { McpEngine } from "../records/terminals.ts"
import { request } from "./kinds.ts"

export const mcp = {
  mcp: {
    /** `atOnce`: without waiting for servers that are being connected. */
    list: request<(engine: McpEngine, atOnce?: boolean) => HostResult<{ servers: readonly McpServerStatus[] }>>(),
    add: request<(engine: McpEngine, server: McpServerInput) => HostResult>(),
    remove: request<(engine: McpEngine, name: string) => HostResult>(),
    setEnabled: request<(engine: McpEngine, name: string, enabled: boolean) => HostResult>(),
    /** `isUnattended`: also with the tools of servers that take long to start. */
    pmrToolSchemas:
      request<(isUnattended?: boolean) => readonly ToolSchema[] | { readonly tools: readonly ToolSchema[] }>(),
    ensurePmr: request<(engine: McpEngine) => { readonly ok: boolean; readonly [field: string]: unknown }>(),
  },
}
