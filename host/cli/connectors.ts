import { listOf, recordOf, textOf } from "../../common/json.ts"
import type { ToolSchema } from "../../common/records/models.ts"
import type { ConnectorAccount } from "../../common/records/terminals.ts"
import type { ApiClient } from "../api/index.ts"

const CONNECTOR_TOOLS_TTL_MS = 5 * 60_000

/**
 * The apps that the account's server links to the user's accounts elsewhere. Listings answer nothing when the server
 * does not; what the user asked for fails with the server's sentence.
 */
export function createConnectors(server: () => ApiClient, openExternal: (address: string) => Promise<boolean>) {
  const _connectorToolCache = new Map<string, { readonly at: number; readonly schemas: readonly ToolSchema[] }>()

  async function orElse<T>(empty: T, answer: Promise<unknown>): Promise<T> {
    try {
      // The server's answers are passed on as they are.
      return ((await answer) as T | null) ?? empty
    } catch {
      return empty
    }
  }

  async function connect(id: string, label?: string): Promise<unknown> {
    const answer = await server().connectorConnect(id, label || null)
    const page = textOf(recordOf(answer).redirect_url)
    if (page) await openExternal(page)
    return answer
  }

  /** For the tools of a turn, so it must not ask the server again for every message. */
  async function toolSchemas(given: string | readonly string[]): Promise<readonly ToolSchema[]> {
    const ids = [given ?? []].flat().filter(Boolean)
    const key = ids.toSorted().join(",")
    const known = _connectorToolCache.get(key)
    if (known && Date.now() - known.at < CONNECTOR_TOOLS_TTL_MS) return known.schemas
    try {
      const found = listOf(recordOf(await server().connectorTools(ids)).tools) as readonly ToolSchema[]
      // None: the user may be signing in to the app right now.
      if (found.length > 0) _connectorToolCache.set(key, { at: Date.now(), schemas: found })
      else _connectorToolCache.delete(key)
      return found
    } catch {
      return known?.schemas ?? []
    }
  }

  return {
    status: () => orElse({ connectors: [] }, server().connectorsStatus()),
    statusOne: (id: string) => orElse({ id, connected: false }, server().connectorStatus(id)),
    connect,
    accounts: (id: string) =>
      orElse<{ readonly accounts: readonly ConnectorAccount[] }>({ accounts: [] }, server().connectorAccounts(id)),
    setDefaultAccount: (id: string, connectionId: string) => server().connectorSetDefaultAccount(id, connectionId),
    renameAccount: (id: string, connectionId: string, label?: string | null) =>
      server().connectorRenameAccount(id, connectionId, label || null),
    deleteAccount: (id: string, connectionId: string) => server().connectorDeleteAccount(id, connectionId),
    toolSchemas,
    triggers: (id: string) =>
      orElse<{ readonly triggers: readonly unknown[] }>({ triggers: [] }, server().connectorTriggers(id)),
  }
}
