// What the form of a tool server shows and takes as text.

type Pairs = Readonly<Record<string, string>>

/** One NAME=value a line. None when no pair is left, so that a server carries no empty record. */
export const parseEnvLines = (text: string): Pairs | undefined => parsePairs(text, "=")

/** One "Name: value" a line. */
export const parseHeaderLines = (text: string): Pairs | undefined => parsePairs(text, ":")

function parsePairs(text: string, divider: string): Pairs | undefined {
  const pairs = text.split("\n").flatMap((written) => {
    const line = written.trim()
    const at = line.indexOf(divider)
    if (line.startsWith("#") || at < 1) return []
    return [[line.slice(0, at).trim(), line.slice(at + 1).trim()]]
  })
  return pairs.length > 0 ? Object.fromEntries(pairs) : undefined
}

export function parseToolAllowList(text: string): readonly string[] | undefined {
  const names = text
    .split(",")
    .map((name) => name.trim())
    .filter(Boolean)
  return names.length > 0 ? names : undefined
}

export const formatEnvLines = (env: Pairs = {}): string => formatPairs(env, "=")

export const formatHeaderLines = (headers: Pairs = {}): string => formatPairs(headers, ": ")

const formatPairs = (pairs: Pairs, divider: string): string =>
  Object.entries(pairs)
    .map(([name, value]) => name + divider + value)
    .join("\n")

/** What to do about a failure, when its text tells; else null. */
export function classifyMcpError(message: string): string | null {
  if (/\b40[13]\b|\b(unauthorized|forbidden)\b/i.test(message)) {
    return "The server refused the token — check your Authorization header."
  }
  if (/timed?[ -]?out|ETIMEDOUT/i.test(message)) return "Timed out — the server didn’t answer the handshake."
  const isMissing = /ENOENT|not recognized as an internal/i.test(message)
  if (isMissing || (/not found/i.test(message) && !/\b404\b/.test(message))) {
    return "Command not found — is it installed? (npx needs Node.js)"
  }
  return null
}
