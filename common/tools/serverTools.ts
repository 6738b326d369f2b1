import { fnv1a } from "../hash.ts"

// How models and people call the tools of the servers that the user has added.

const MAX_NAME_LENGTH = 64
const MAX_SERVER_LENGTH = 32

/** The beginning of the names under which a server's tools are offered to models. */
export const toolNamePrefix = (server: string): string => `mcp__${part(server, MAX_SERVER_LENGTH)}__`

/** The beginning of their descriptions, which tells the model whose they are. */
export const toolTag = (server: string): string => `[MCP · ${server}] `

/**
 * The names under which a server's tools are offered, by the tools' own. They follow from what is set up alone, never from
 * the order in which servers answer: what a model was told about a name has to hold for every later call. So where two
 * tools would have one name, neither gets it.
 */
export function offeredNames(
  server: string,
  tools: readonly string[],
  allServers: readonly string[],
): ReadonlyMap<string, string> {
  const prefix = toolNamePrefix(server)
  const isLikeAnother = allServers.some((other) => {
    const begins = toolNamePrefix(other)
    return other !== server && (begins.startsWith(prefix) || prefix.startsWith(begins))
  })
  const names = [...new Set(tools)].map(
    (tool) => [tool, (prefix + part(tool, MAX_NAME_LENGTH)).slice(0, MAX_NAME_LENGTH)] as const,
  )
  return new Map(
    names.map(([tool, name]) => {
      const isClear = !isLikeAnother && names.every((other) => other[0] === tool || other[1] !== name)
      return [tool, isClear ? name : marked(name, JSON.stringify([server, tool]), MAX_NAME_LENGTH)]
    }),
  )
}

/** Names may hold few characters. A text that would lose its letters, or much of its length, gets a mark of its own. */
function part(text: string, maxLength: number): string {
  const allowed = text.replace(/[^A-Za-z0-9_-]/g, "_")
  const isClear = allowed.length <= maxLength && !/[^\x20-\x7e]/.test(text)
  return isClear ? allowed : marked(allowed, text, maxLength)
}

function marked(text: string, whole: string, maxLength: number): string {
  const mark = (fnv1a(whole) >>> 0).toString(36)
  const start = text.slice(0, maxLength - mark.length - 1).replace(/_+$/, "")
  return start ? `${start}_${mark}` : mark
}
