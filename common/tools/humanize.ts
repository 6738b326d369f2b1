const TOOL_NAME_ACRONYMS = new Set(
  "URL URI PDF API SQL HTML CSS JS JSON CSV XML MCP ID AI UI HTTP HTTPS LLM PR CLI OCR SDK DB".split(" "),
)

/** The words of a tool's name: "read_file" reads "Read file", "mcp__drive__list_files" reads "List files (Drive)". */
export function humanizeToolName(name: string): string {
  const given = name.trim()
  if (!given) return "Tool"
  const pieces = given
    .replace(/^mcp__/i, "")
    .split(/__|\.|:/)
    .filter(Boolean)
  const source = pieces.at(-2)
  const words = (pieces.at(-1) ?? "")
    .replace(/([a-z\d])([A-Z])/g, "$1 $2")
    .replace(/([A-Z]+)([A-Z][a-z])/g, "$1 $2")
    .split(/[\s_-]+/)
    .filter(Boolean)
  if (words.length === 0) return capitalized(given)
  const label = words.map(spelled).join(" ")
  return source ? `${label} (${capitalized(source.replace(/[_-]+/g, " "))})` : label
}

function spelled(word: string, index: number): string {
  const capitals = word.toUpperCase()
  if (TOOL_NAME_ACRONYMS.has(capitals)) return capitals
  if (word.length > 1 && word === capitals && word !== word.toLowerCase()) return word
  return index === 0 ? capitalized(word.toLowerCase()) : word.toLowerCase()
}

const capitalized = (text: string): string => text.charAt(0).toUpperCase() + text.slice(1)
