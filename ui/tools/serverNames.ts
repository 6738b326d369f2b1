import type { ToolSchema } from "../../common/records/models.ts"

/** Names of tools hold few characters, so of some servers they say nothing that a person could read. */
const servers = new Map<string, string>()

/** From now on the calls of these tools are shown with the name that the user has given to their server. */
export function noteServers(schemas: readonly ToolSchema[]): void {
  for (const { function: tool } of schemas) {
    const server = /^\[MCP · (.+?)\] /.exec(tool.description ?? "")?.[1]
    if (server) servers.set(tool.name, server)
  }
}

export const serverOf = (toolName: string): string | undefined => servers.get(toolName)
