/**
 * What the application shares with command-line agents and connected apps. Agents that the user starts in a terminal
 * find its tools through terminalAgents.ts; those that answer in a chat are run by turn/runTurn.ts and installed by
 * setup/. What a start does not need is loaded with its first use.
 */
import { CLI_ENGINE_FACTS, DISABLED_CLI_ENGINES, isCliEngine } from "../../common/cliEngines.ts"
import type { CliTurnRequest } from "../../common/records/terminals.ts"
import { getApiClient } from "../api/index.ts"
import { qbfCapabilitiesDir } from "../capabilitiesDir.ts"
import type { Host } from "../host.ts"
import { getMemory } from "../memory/index.ts"
import { openExternal } from "../window/openExternal.ts"
import { readCapabilities } from "./capabilities.ts"
import { createConnectors } from "./connectors.ts"
import { registerTerminalAgents } from "./terminalAgents.ts"

export function register(host: Host): void {
  const capabilities = qbfCapabilitiesDir(host)
  host.handle("capabilities", () => readCapabilities(capabilities))
  registerConnectors(host)
  registerTurns(host, capabilities)
  registerSetup(host)
  registerTerminalAgents(host, capabilities)
}

function registerConnectors(host: Host): void {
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

function registerTurns(host: Host, capabilities: string): void {
  const appendix = {
    ownText: host.dataFile("cli-appendix.md"),
    capabilities,
    library: host.dataFile("library"),
    vaults(ids: readonly string[] | undefined) {
      try {
        return getMemory().vaultPathsFor(ids)
      } catch {
        return [] // and the agent is told that it has no memory here
      }
    },
    dataFile: host.dataFile,
  }
  host.stream("cliStream", async (start, stream) => {
    const engine = String(start.engine)
    if (!isCliEngine(engine)) throw new Error(unknownEngine(engine))
    if (DISABLED_CLI_ENGINES.has(engine)) {
      const instead = engine === "claude" ? " Anthropic models run on the Pelmora engine (API billing)." : ""
      throw new Error(`The ${CLI_ENGINE_FACTS[engine].name} assistant is turned off here.${instead}`)
    }
    const { runCliTurn } = await import("./turn/runTurn.ts")
    // The page's typed call is the only sender.
    await runCliTurn(host, engine, start.payload as CliTurnRequest, stream, appendix)
  })
  host.handle("cliCheck", async (engine) => {
    if (!isCliEngine(engine)) return { ok: false, error: unknownEngine(engine) }
    if (DISABLED_CLI_ENGINES.has(engine)) return { ok: false, error: "This assistant is turned off.", disabled: true }
    return (await import("./setup/toolStatus.ts")).checkEngine(host, engine)
  })
  host.handle("claude.getFastMode", async () =>
    (await import("./claudeSettings.ts")).getFastMode(host.shell.paths.home()),
  )
  host.handle("claude.setFastMode", async (on) =>
    (await import("./claudeSettings.ts")).setFastMode(host.shell.paths.home(), Boolean(on)),
  )
}

const unknownEngine = (engine: string) => `Unknown engine "${engine}"`

function registerSetup(host: Host): void {
  let loading: ReturnType<typeof load> | undefined
  const load = async () => new (await import("./setup/cliSetup.ts")).CliSetup(host)
  const setups = () => {
    loading ??= load()
    return loading
  }

  host.handle("setup.check", async (tool) => {
    const [{ checkCli }, { SETUP }] = await Promise.all([
      import("./setup/toolStatus.ts"),
      import("./setup/toolPlans.ts"),
    ])
    if (tool) return checkCli(host, tool)
    const tools = Object.keys(SETUP).filter((id) => !DISABLED_CLI_ENGINES.has(id))
    return Object.fromEntries(await Promise.all(tools.map(async (id) => [id, await checkCli(host, id)])))
  })
  host.stream("setup.stream", async ({ engine, action }, { send, signal }) =>
    (await setups()).run(
      String(engine),
      String(action),
      (event) => {
        if (event.type === "auth_url") void openExternal(host, event.url)
        send(event)
      },
      signal,
    ),
  )
  host.handle("setup.input", async (tool, text) => (await setups()).sendSetupInput(tool, text))
}
