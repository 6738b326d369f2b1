import { parseCommandLine } from "../../../common/commandLine.ts"
import type { McpServerInput, McpServerStatus } from "../../../common/records/credentials.ts"
import { type McpServerConfig, mapValues, type StoredValues } from "./mcpServers.ts"
import { toolAllowSet } from "./toolAllowSet.ts"

/** Stands for a stored value in the page; an edit that leaves it there keeps the value. */
const MASK = "••••••••"

export function checkedName(name: string): string {
  if (!name.trim()) throw new Error("A server name is required.")
  return name.trim()
}

/** What is stored for a server that was added or edited. */
export function configOf(
  input: McpServerInput,
  stored: readonly McpServerConfig[],
  conceal: (value: string) => string,
): McpServerConfig {
  const name = checkedName(input.name)
  const { command = "", url = "", args = [] } = input
  if (!command && !url) throw new Error("Provide either a command (stdio) or a URL (http).")
  const line = args.length > 0 ? { command, args } : parseCommandLine(command)
  const replaced = stored.find((server) => server.name === (input.replaces?.trim() || name))

  /** Puts the stored values back where the page sent the mask. */
  function storedForm(values: StoredValues = {}, known: StoredValues = {}): StoredValues | null {
    const entries = Object.entries(values).flatMap(([key, value]) => {
      if (value !== MASK) return [[key, conceal(value)] as const]
      return known[key] === undefined ? [] : [[key, known[key]] as const]
    })
    return entries.length > 0 ? Object.fromEntries(entries) : null
  }

  const env = storedForm(input.env, replaced?.env)
  const headers = storedForm(input.headers, replaced?.headers)
  const toolAllow = toolAllowSet(input.toolAllow)
  return {
    name,
    transport: command ? "stdio" : "http",
    ...(command && { command: line.command, ...(line.args.length > 0 && { args: line.args }) }),
    ...(url && { url }),
    ...(env && { env }),
    ...(headers && { headers }),
    ...(toolAllow && { toolAllow: [...toolAllow] }),
    enabled: true,
  }
}

/** A server's row in the page; `state` is what there is of it now. */
export function statusOf(
  server: McpServerConfig,
  state: { readonly connected: boolean; readonly tools: number; readonly error?: string; readonly isConnecting?: true },
): McpServerStatus {
  const { name, command, args, url, env, headers, toolAllow, enabled } = server
  const mask = () => MASK
  return {
    name,
    detail: url || [command, ...(args ?? [])].join(" "),
    enabled,
    ...(enabled ? state : { connected: false, tools: 0, error: null }),
    transport: url && !command ? "http" : "stdio",
    ...(command && { command }),
    ...(args && { args }),
    ...(url && { url }),
    ...(env && { env: mapValues(env, mask) }),
    ...(headers && { headers: mapValues(headers, mask) }),
    ...(toolAllow && { toolAllow }),
  }
}
