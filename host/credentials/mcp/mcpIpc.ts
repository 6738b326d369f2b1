import { attemptAsync } from "../../../common/failure.ts"
import type { McpServerStatus } from "../../../common/records/credentials.ts"
import type { Host } from "../../host.ts"
import type { McpClient } from "./mcpClient.ts"

/** Answers the page's `mcp`: for the built-in engine, and for agents that keep tool servers in their own settings. */
export function registerMcpIpc(host: Host, client: McpClient): void {
  const agents = () => import("../../cli/servers/toolServers.ts")

  host.handle("mcp.list", async (engine, atOnce) => {
    if (engine === "pmr") return attemptAsync(async () => ({ servers: await client.getServers(atOnce) }))
    const listed = await (await agents()).mcpList(host, engine || "claude")
    return listed.ok ? { ...listed, servers: listed.servers.map(asStatus) } : listed
  })
  host.handle("mcp.add", async (engine = "claude", server = { name: "" }) => {
    if (engine === "pmr") return client.addServer(server)
    // Claude Code would keep it for one folder.
    const scope = engine === "claude" ? { scope: "user" } : {}
    return (await agents()).mcpAdd(host, engine, { ...scope, ...server })
  })
  host.handle("mcp.remove", async (engine, name) =>
    engine === "pmr" ? client.removeServer(name) : (await agents()).mcpRemove(host, engine || "claude", name),
  )
  host.handle("mcp.setEnabled", (engine, name, enabled) =>
    engine === "pmr"
      ? client.setServerEnabled(name, enabled !== false)
      : { ok: false, error: "Enable/disable is only available for Pelmora-hosted servers." },
  )
  host.handle("mcp.pmrToolSchemas", (isUnattended) => client.getToolSchemas(isUnattended).catch(() => []))
}

/** An agent does not tell how many tools a server has, nor how it is reached. */
const asStatus = (server: Pick<McpServerStatus, "name" | "detail" | "connected">): McpServerStatus => ({
  ...server,
  enabled: true,
  tools: 0,
  transport: /^https?:/.test(server.detail) ? "http" : "stdio",
})
