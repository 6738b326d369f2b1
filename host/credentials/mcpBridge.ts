import { attemptAsync } from "../../common/failure.ts"
import type { Host } from "../host.ts"
import type { McpClient } from "./mcpClient.ts"

const NOT_HERE = { ok: false, error: "This assistant's MCP servers cannot be changed here." } as const

/** Answers the page's `mcp` for the built-in engine. */
export function registerMcpIpc(host: Host, client: McpClient): void {
  host.handle("mcp.list", (engine) =>
    engine === "pmr" ? attemptAsync(async () => ({ servers: await client.getServers() })) : NOT_HERE,
  )
  host.handle("mcp.add", (engine, server) => (engine === "pmr" ? client.addServer(server ?? {}) : NOT_HERE))
  host.handle("mcp.remove", (engine, name) => (engine === "pmr" ? client.removeServer(name) : NOT_HERE))
  host.handle("mcp.setEnabled", (engine, name, enabled) =>
    engine === "pmr"
      ? client.setServerEnabled(name, enabled !== false)
      : { ok: false, error: "Enable/disable is only available for Pelmora-hosted servers." },
  )
  host.handle("mcp.pmrToolSchemas", () => client.toolSchemas().catch(() => []))
}
