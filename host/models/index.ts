/**
 * Model turns (turn/) and the lists of models (catalogs/). A turn begins in turn/modelTurn.ts; engine.ts keeps
 * it going over failures, and streamOnce.ts is one request of it.
 */
import type { ModelRequest } from "../../common/records/models.ts"
import { getApiClient } from "../api/index.ts"
import type { Host } from "../host.ts"
import { getCliModels } from "./catalogs/cliModels.ts"
import type { ModelCatalog } from "./catalogs/modelCatalog.ts"
import { getOpenRouterModels } from "./catalogs/orModels.ts"
import { publicLists } from "./catalogs/publicLists.ts"
import { logEngineTo } from "./turn/engineLog.ts"
import { type OwnKeys, runModelTurn } from "./turn/modelTurn.ts"

export function register(host: Host, { envVault, catalog }: { envVault: OwnKeys; catalog: ModelCatalog }): void {
  const { openRouter } = publicLists(host.launch, process.env)
  host.onReady(() => logEngineTo(host.dataFile("engine-log.jsonl")))

  host.stream("aiStream", ({ payload }, { signal, send }) =>
    // The page's typed call is the only sender.
    runModelTurn(payload as ModelRequest, send, signal, { envVault, catalog, api: getApiClient() }),
  )
  host.handle("orModels", async () => {
    const models = await getOpenRouterModels(openRouter, host.dataFile("openrouter-models.cache.json"))
    catalog.setOrModels(models)
    return models
  })
  host.handle("cliModels", async () =>
    getCliModels(
      { user: host.dataFile("cli-models.json"), cache: host.dataFile("cli-models.cache.json") },
      await (await import("../cli/findTool.ts")).findTool(host, "codex"),
    ),
  )
}
