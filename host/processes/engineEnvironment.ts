import type { Host } from "../host.ts"
import { toolSearchPath } from "./programFolders.ts"

/**
 * What would make a command-line agent bill an API key, or believe that it runs inside another agent, though the user
 * has signed in with a subscription.
 */
const BILLING_KEYS: Readonly<Record<string, readonly string[]>> = {
  claude: ["ANTHROPIC_API_KEY", "ANTHROPIC_AUTH_TOKEN", "CLAUDECODE", "CLAUDE_CODE_ENTRYPOINT"],
  codex: ["OPENAI_API_KEY", "CODEX_API_KEY"],
  grok: ["XAI_API_KEY", "GROK_API_KEY"],
}

/** For a child of that command-line tool. Built afresh for each, so that a tool installed meanwhile is found. */
export async function augmentedEnv(host: Host, tool: string): Promise<NodeJS.ProcessEnv> {
  const searchPath = await toolSearchPath(host)
  const left = new Set(BILLING_KEYS[tool])
  // Windows passes on "Path" beside "PATH", and which of them a child reads is a matter of luck.
  const own = Object.entries(process.env).filter(([name]) => !left.has(name) && name.toUpperCase() !== "PATH")
  return { ...Object.fromEntries(own), PATH: searchPath }
}
