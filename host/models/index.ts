/**
 * Model turns and the lists of models. A turn begins in modelTurn.ts; streamCompletion.ts keeps it going over failures,
 * and streamOnce.ts is one request of it.
 */
import type { ModelRequest } from "../../common/records/models.ts"
import { getApiClient } from "../api/index.ts"
import { getCredentials } from "../credentials/index.ts"
import type { Host } from "../host.ts"
import { getCliModels } from "./cliModels.ts"
import { logEngineTo } from "./engineLog.ts"
import { runModelTurn } from "./modelTurn.ts"
import { getOpenRouterModels } from "./openRouterModels.ts"
import { publicLists } from "./publicLists.ts"

export { streamCompletion } from "./streamCompletion.ts"

export function register(host: Host): void {
  const { openRouter } = publicLists(host.launch, process.env)
  host.onReady(() => logEngineTo(host.dataFile("engine-log.jsonl")))

  host.stream("aiStream", ({ payload }, { signal, send }) =>
    // The page's typed call is the only sender.
    runModelTurn(payload as ModelRequest, send, signal, { ...getCredentials(), api: getApiClient() }),
  )
  host.handle("orModels", async () => {
    const models = await getOpenRouterModels(openRouter, host.dataFile("openrouter-models.cache.json"))
    getCredentials().catalog.setOrModels(models)
    return models
  })
  host.handle("cliModels", () =>
    getCliModels({ user: host.dataFile("cli-models.json"), cache: host.dataFile("cli-models.cache.json") }),
  )
}
