/**
 * What the application shares with command-line agents and connected apps: the catalogue of its own abilities
 * (capabilities.ts), the user's saved prompts (deck.ts) and the apps that the account is connected to (connectors.ts).
 */
import { getApiClient } from "../api/index.ts"
import type { Host } from "../host.ts"
import { openExternal } from "../window/openExternal.ts"
import { readCapabilities } from "./capabilities.ts"
import { createConnectors } from "./connectors.ts"
import { createDeck } from "./deck.ts"

export function register(host: Host): void {
  host.handle("capabilities", () => readCapabilities(host.shell.paths.resources()))

  const deck = createDeck(host)
  host.handle("deck.list", () => ({ items: deck.items() }))
  host.handle("deck.save", deck.save)
  host.handle("deck.remove", deck.remove)

  const connectors = createConnectors(
    () => getApiClient()!,
    (address) => openExternal(host, address),
  )
  host.handle("connectors.status", connectors.status)
  host.handle("connectors.statusOne", connectors.statusOne)
  host.handle("connectors.connect", connectors.connect)
  host.handle("connectors.accounts", connectors.accounts)
  host.handle("connectors.setDefaultAccount", connectors.setDefaultAccount)
  host.handle("connectors.renameAccount", connectors.renameAccount)
  host.handle("connectors.deleteAccount", connectors.deleteAccount)
  host.handle("connectors.toolSchemas", connectors.toolSchemas)
  host.handle("connectors.triggers", connectors.triggers)
}
