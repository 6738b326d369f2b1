import { registerTurnDriver } from "../state/turnDrivers.ts"

/** Enters the command-line engines. Their code loads with the first message to one of them. */
export function startCommandLineEngines(): void {
  for (const engine of ["claude", "codex", "grok"] as const) {
    registerTurnDriver(engine, async (turn) => (await import("./turn/runCliTurn.ts")).runCliTurn(turn))
  }
}
