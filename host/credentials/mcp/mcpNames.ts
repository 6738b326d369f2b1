import { asText, listOf } from "../../../common/json.ts"

interface CommandLine {
  readonly command: string
  readonly args: readonly string[]
}

/** Splits what a person typed as one line. Quotes keep blanks together; there are no escapes. */
export function parseCommandLine(line: string): CommandLine {
  const tokens = [...line.matchAll(/"([^"]*)"|'([^']*)'|\S+/g)].map((match) => match[1] ?? match[2] ?? match[0])
  const [command = "", ...args] = tokens
  return { command, args }
}

/** The names in a list or in a text with commas, each once; null when there are none, which allows every tool. */
export function toolAllowSet(names: unknown): ReadonlySet<string> | null {
  const list = typeof names === "string" ? names.split(",") : listOf(names).map(asText)
  const allowed = new Set(list.map((name) => name.trim()).filter(Boolean))
  return allowed.size > 0 ? allowed : null
}

/** The name under which a model calls a server's tool. */
export const bridgedName = (server: string, tool: string): string =>
  `mcp__${sanitize(server)}__${sanitize(tool)}`.slice(0, 64)

const sanitize = (name: string) => name.replace(/[^A-Za-z0-9_-]/g, "_")
