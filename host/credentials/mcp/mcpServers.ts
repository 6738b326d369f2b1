import { asText, isRecord, type JsonRecord, listOf, recordOf } from "../../../common/json.ts"
import { ownerFile } from "../ownerFile.ts"
import type { Sealer } from "../sealer.ts"

/** Values of environment variables or headers in their stored form, which only `reveal` turns back. */
export type StoredValues = Readonly<Record<string, string>>

/** One tool server that the user added. */
export interface McpServerConfig {
  readonly name: string
  readonly transport: "stdio" | "http"
  readonly command?: string
  readonly args?: readonly string[]
  readonly url?: string
  readonly env?: StoredValues
  readonly headers?: StoredValues
  readonly toolAllow?: readonly string[]
  readonly enabled: boolean
}

export interface McpServerStore {
  readonly path: string
  read(): McpServerConfig[]
  /** Throws the reason when the file could not be replaced. */
  write(servers: readonly McpServerConfig[]): void
  /** The stored form of a value that the user entered. */
  conceal(value: string): string
  /** Null when the value cannot be read on this machine. */
  reveal(stored: string): string | null
}

const SEALED = "pelmora-sealed:"

/**
 * The servers in `pmr-mcp.json`. Their variables and headers hold tokens, so they are encrypted; what older versions
 * wrote in the clear is still read. Without a key store a value lasts as long as the run.
 */
export function mcpServerStore(path: () => string, sealer: Sealer): McpServerStore {
  const unstored = new Map<string, string>()
  const seal = (value: string) => SEALED + sealer.seal(value)

  const file = ownerFile<readonly McpServerConfig[]>(path, {
    decode: (json) => listOf(recordOf(json).servers).filter(isRecord).map(readConfig),
    encode: (servers) => ({ servers }),
  })

  // Without a key store they stay as they are: they would be lost otherwise.
  const sealOlder = (values: StoredValues | undefined) =>
    values && sealer.available() ? mapValues(values, (one) => (one.startsWith(SEALED) ? one : seal(one))) : values

  return {
    get path() {
      return file.path
    },
    read: () => [...file.read()],
    write: (servers) =>
      file.write(
        servers.map((server) => ({ ...server, env: sealOlder(server.env), headers: sealOlder(server.headers) })),
      ),
    conceal(value) {
      if (sealer.available()) return seal(value)
      const place = `${SEALED}unstored-${unstored.size}-${Date.now()}`
      unstored.set(place, value)
      return place
    },
    reveal(stored) {
      if (!stored.startsWith(SEALED)) return stored
      try {
        return unstored.get(stored) ?? sealer.open(stored.slice(SEALED.length))
      } catch {
        return null
      }
    },
  }
}

/** People and older versions write this file too. */
function readConfig(entry: JsonRecord): McpServerConfig {
  const command = asText(entry.command)
  const url = asText(entry.url)
  return {
    name: asText(entry.name).trim(),
    transport: entry.transport === "http" || (url && !command) ? "http" : "stdio",
    ...(command && { command }),
    ...(Array.isArray(entry.args) && { args: entry.args.map(String) }),
    ...(url && { url }),
    ...(isRecord(entry.env) && { env: mapValues(entry.env, asText) }),
    ...(isRecord(entry.headers) && { headers: mapValues(entry.headers, asText) }),
    ...(Array.isArray(entry.toolAllow) && { toolAllow: entry.toolAllow.map(String) }),
    enabled: entry.enabled !== false,
  }
}

export const mapValues = <From, To>(
  values: Readonly<Record<string, From>>,
  turn: (value: From, name: string) => To,
): Record<string, To> => Object.fromEntries(Object.entries(values).map(([name, value]) => [name, turn(value, name)]))
