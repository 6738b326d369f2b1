import { parseCommandLine } from "../../../common/commandLine.ts"
import { messageOf } from "../../../common/failure.ts"
import type { HostResult } from "../../../common/records/account.ts"
import type { McpServerInput } from "../../../common/records/credentials.ts"
import type { Host } from "../../host.ts"
import { runProgram } from "../../processes/runProgram.ts"
import { findTool } from "../findTool.ts"
import { binName } from "../setup/toolPlans.ts"
import { stripAnsi } from "../stripAnsi.ts"
import { type ListedServer, parseCodexMcpJson, parseMcpList } from "./serverLists.ts"

const LIMIT_MS = 20_000

export interface ServerOptions extends Pick<McpServerInput, "name" | "url" | "env"> {
  /** A program, or a whole command line when there are no `args`. */
  readonly command?: string | undefined
  /** A text is split at its blanks. */
  readonly args?: readonly string[] | string
  readonly transport?: "stdio" | "http" | "sse"
  /** Where Claude Code keeps it, such as "user" for every folder. */
  readonly scope?: string
}

/** The tool servers that a command-line agent keeps in its own settings, which only its own command changes. */
export async function mcpList(
  host: Host,
  agent: string,
): Promise<HostResult<{ servers: readonly ListedServer[]; raw: string }>> {
  if (agent === "codex") {
    const { output } = await runCapture(host, agent, ["mcp", "list", "--json"])
    const servers = output && parseCodexMcpJson(output)
    if (servers) return { ok: true, servers, raw: output }
  }
  // A listing that found a broken server may fail and still be complete.
  const { ok, output, error } = await runCapture(host, agent, ["mcp", "list"])
  if (!ok && !output) return { ok, error: error || `${agent} mcp list failed` }
  return { ok: true, servers: parseMcpList(output), raw: output }
}

export async function mcpAdd(host: Host, agent: string, options: ServerOptions): Promise<HostResult<{ raw: string }>> {
  const { name, command, url, env = {} } = options
  if (!name) return { ok: false, error: "A server name is required." }
  if (!url && !command) {
    return {
      ok: false,
      error: `Provide either a command (stdio) or a URL (${agent === "codex" ? "http" : "http/sse"}).`,
    }
  }
  const server = options.args || !command ? options : { ...options, ...parseCommandLine(command) }
  const args = agent === "codex" ? codexArgs(server) : claudeArgs(server)
  const { ok, output, error } = await runCapture(host, agent, ["mcp", "add", ...args])
  if (ok) return { ok, raw: output }
  // The agent may quote what it refuses.
  const values = Object.values(env).filter((value) => value.length >= 8)
  return { ok, error: values.reduce((text, value) => text.replaceAll(value, "…"), error) || "mcp add failed" }
}

export async function mcpRemove(host: Host, agent: string, name: string): Promise<HostResult> {
  if (!name) return { ok: false, error: "A server name is required." }
  const { ok, error } = await runCapture(host, agent, ["mcp", "remove", name])
  return ok ? { ok } : { ok, error: error || "mcp remove failed" }
}

/** The name stands before the variables: what follows "--env" is read as one until the next option. */
function claudeArgs({ name, command, url, transport, scope, env, args }: ServerOptions): readonly string[] {
  const isSse = transport === "sse"
  return [
    ...(scope ? ["--scope", scope] : []),
    ...(isSse || (url && transport !== "stdio") ? ["--transport", isSse ? "sse" : "http"] : []),
    name,
    ...(url ? [url] : []),
    ...variables(env),
    ...(command ? ["--", command, ...listed(args)] : []),
  ]
}

function codexArgs({ name, command = "", url, env, args }: ServerOptions): readonly string[] {
  return [name, ...variables(env), ...(url ? ["--url", url] : ["--", command, ...listed(args)])]
}

const variables = (env: ServerOptions["env"] = {}) =>
  Object.entries(env).flatMap(([name, value]) => ["--env", `${name}=${value}`])

const listed = (args: ServerOptions["args"] = []) =>
  typeof args === "string" ? args.split(/\s+/).filter(Boolean) : args.map(String)

async function runCapture(host: Host, agent: string, args: readonly string[]) {
  const tool = await findTool(host, agent)
  if (!tool) return { ok: false, output: "", error: `${binName(agent)} is not installed.` } as const
  try {
    const end = await runProgram(tool.program, args, { env: tool.env, timeoutMs: LIMIT_MS })
    const error = end.isTimedOut ? `${agent} mcp timed out` : stripAnsi(end.errors).trim()
    return { ok: end.code === 0, output: stripAnsi(end.output), error }
  } catch (error) {
    return { ok: false, output: "", error: messageOf(error) }
  }
}
