/**
 * Everything secret that the user entrusts to the application: API keys (keys/), sign-ins for sites and programs
 * (signIns/) and the tool servers with their tokens (mcp/). Values leave the host only to where they belong; the page
 * and the models see names.
 */
import type { ModelPrices } from "../../common/models/cost.ts"
import { tellServer } from "../api/index.ts"
import { readJson } from "../files/jsonFile.ts"
import { writeAtomic } from "../files/writeAtomic.ts"
import type { Host } from "../host.ts"
import { createCatalog, type ModelCatalog } from "../models/catalogs/modelCatalog.ts"
import { publicLists } from "../models/catalogs/publicLists.ts"
import { userSearchPath } from "../processes/programFolders.ts"
import { registerEnvIpc } from "./keys/envKeysBridge.ts"
import { createEnvVault, type EnvVault } from "./keys/envVault.ts"
import { createMcpClient, type McpClient } from "./mcp/mcpClient.ts"
import { registerMcpIpc } from "./mcp/mcpIpc.ts"
import { mcpServerStore } from "./mcp/mcpServers.ts"
import { createSealer } from "./sealer.ts"
import { registerSecretsIpc } from "./signIns/secretsBridge.ts"
import { createVault, type SecretsVault } from "./signIns/secretsVault.ts"

export interface Credentials {
  readonly envVault: EnvVault
  readonly secretsVault: SecretsVault
  readonly mcpClient: McpClient
  /** What is known of the models that the keys run. */
  readonly catalog: ModelCatalog
}

let credentials: Credentials | null = null

/** For other areas of the host, at any time after the registration. */
export function getCredentials(): Credentials {
  if (!credentials) throw new Error("The credentials are not registered yet.")
  return credentials
}

export function register(host: Host): void {
  const sealer = createSealer(host.shell.secrets)
  const catalog = createCatalog({
    file: () => host.dataFile("model-catalog.cache.json"),
    address: publicLists(host.launch, process.env).prices,
  })
  const envVault = createEnvVault({
    path: () => host.dataFile("env-vault.json"),
    sealer,
    catalog,
    providerBase: host.launch.harness ? playedProviders(process.env) : undefined,
  })
  const secretsVault = createVault({ path: () => host.dataFile("secrets-vault.json"), sealer })
  const mcpClient = createMcpClient(
    mcpServerStore(() => host.dataFile("pmr-mcp.json"), sealer),
    () => userSearchPath(host),
  )
  credentials = { envVault, secretsVault, mcpClient, catalog }

  const shareModelKey = modelKeySharer(envVault, () => host.dataFile("model-prices.json"))
  registerEnvIpc(host, envVault, shareModelKey)
  host.handle("envKeys.refreshCatalog", async () => {
    await catalog.refresh()
    envVault.forgetModels()
    return { ok: true, size: catalog.size, fetchedAt: catalog.fetchedAt }
  })
  registerSecretsIpc(host, secretsVault)
  registerMcpIpc(host, mcpClient)
  host.onReady(shareModelKey)
  host.onQuit(() => mcpClient.stop())
}

/** A test run asks no provider, unless it names an address that plays them all. Port 1 answers nobody. */
const playedProviders = (env: NodeJS.ProcessEnv): string => env.PMR_PROVIDER_BASE || "http://127.0.0.1:1"

/**
 * The account server of this computer takes its models from the saved keys; it is told only of changes. OpenRouter's
 * comes first, because it runs every model under its own name.
 */
function modelKeySharer(envVault: EnvVault, priceFile: () => string): () => void {
  let shared = ""

  /** Runs that were missed begin with the application, before the providers have listed their models again. */
  function pricesOf(groups: readonly string[]): Readonly<Record<string, ModelPrices | undefined>> {
    const known = readJson<Readonly<Record<string, ModelPrices>>>(priceFile(), {})
    const prices = Object.fromEntries(
      groups.map((id) => {
        const listed = envVault.modelPrices(id)
        return [id, Object.keys(listed).length > 0 ? listed : known[id]]
      }),
    )
    const text = JSON.stringify(prices)
    // Without the file the next start waits for the lists.
    if (text !== JSON.stringify(known)) void writeAtomic(priceFile(), text).catch(() => {})
    return prices
  }

  return () => {
    const prices = pricesOf(envVault.providerGroups().map(({ id }) => id))
    const keys = envVault
      .providerGroups()
      .flatMap(({ id }) => {
        const endpoint = envVault.providerEndpoint(id)
        if (!endpoint) return []
        const { base, headers, provider } = endpoint
        return [{ base, headers, provider, group: id, prices: prices[id] }]
      })
      .sort((a, b) => Number(b.provider === "openrouter") - Number(a.provider === "openrouter"))
    const locked = keys.length === 0 && envVault.list().find(({ provider, vars }) => provider && vars[0]?.isUnreadable)
    const told = { modelKeys: keys, ...(locked && { unreadableKey: locked.label }) }
    if (JSON.stringify(told) === shared) return
    shared = JSON.stringify(told)
    tellServer(told)
  }
}
