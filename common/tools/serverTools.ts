import { fnv1a } from "../hash.ts"

// How models and people call the tools of the servers that the user has added.

const MAX_NAME_LENGTH = 64
const MAX_SERVER_LENGTH = 32

/** The beginning of the names under which a server's tools are offered to models. */
export const toolNamePrefix = (server: string): string => `mcp__${part(server, MAX_SERVER_LENGTH)}__`

/** The beginning of their descriptions, which tells the model whose they are. */
export const toolTag = (server: string): string => `[MCP · ${server}] `

/**
 * The name under which a tool is offered. It stays with that tool as long as this function is used: what a model was
 * told about a name has to hold for the call that follows.
 */
export function toolNamer(): (server: string, tool: string) => string {
  const owners = new Map<string, string>()
  return (server, tool) => {
    const owner = JSON.stringify([server, tool])
    const name = (toolNamePrefix(server) + part(tool, MAX_NAME_LENGTH)).slice(0, MAX_NAME_LENGTH)
    const free = (owners.get(name) ?? owner) === owner ? name : marked(name, owner, MAX_NAME_LENGTH)
    owners.set(free, owner)
    return free
  }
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
