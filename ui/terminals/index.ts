import { CLI_ENGINE_IDS } from "../../common/cliEngines.ts"
import { registerTurnDriver } from "../state/turnDrivers.ts"

/** Enters the command-line engines. Their code loads with the first message to one of them. */
export function startCommandLineEngines(): void {
  for (const engine of CLI_ENGINE_IDS) {
    registerTurnDriver(engine, async (turn) => (await import("./turn/runCliTurn.ts")).runCliTurn(turn))
  }
}
