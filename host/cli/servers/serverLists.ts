import { isRecord, type JsonRecord, listOf, parseJson, recordOf, textOf } from "../../../common/json.ts"
import { stripAnsi } from "../stripAnsi.ts"

/** One tool server of a command-line agent, as far as the agent tells. */
export interface ListedServer {
  readonly name: string
  readonly detail: string
  readonly connected: boolean
}

/** Reads lines such as "pelmora: node server.js - ✓ Connected". */
export function parseMcpList(output: string): readonly ListedServer[] {
  return output.split(/\r?\n/).flatMap((given) => {
    const line = given.trim()
    const [, name, rest = ""] = /^([\w.-]+)\s*:\s*(.*)$/.exec(line) ?? []
    if (!name || /^no mcp servers/i.test(line)) return []
    return [{ name, detail: rest.replace(/[-–]\s*[✓✔✗✘].*$/, "").trim(), connected: /[✓✔]|connected/i.test(line) }]
  })
}

/** Null when it is no list. */
export function parseCodexMcpJson(output: string): readonly ListedServer[] | null {
  const json = parseJson(stripAnsi(output))
  const root = recordOf(json).mcp_servers ?? recordOf(json).servers ?? json
  if (Array.isArray(root)) {
    return root.filter(isRecord).flatMap((entry) => {
      const name = textOf(entry.name) || textOf(entry.id)
      return name ? [serverOf(name, isRecord(entry.config) ? entry.config : entry)] : []
    })
  }
  if (!isRecord(root)) return null
  return Object.entries(root).map(([name, entry]) => serverOf(name, recordOf(entry)))
}

function serverOf(name: string, entry: JsonRecord): ListedServer {
  const { url, command, args } = isRecord(entry.transport) ? entry.transport : entry
  const detail = textOf(url) || [textOf(command), ...listOf(args).map(String)].join(" ").trim()
  return { name, detail, connected: entry.enabled !== false }
}
