import type {
  CliAvailability,
  CliEngineEvent,
  CliSetupStatus,
  CliTurnRequest,
  SetupEvent,
} from "../records/terminals.ts"
import { request, stream } from "./kinds.ts"

export const commandLine = {
  cliCheck: request<(engine: string) => CliAvailability>(),
  cliStream: stream<[engine: string, payload: CliTurnRequest], CliEngineEvent>("cli", (engine, payload) => ({
    engine,
    payload,
  })),
  setup: {
    check: request<(engine?: string) => Readonly<Record<string, CliSetupStatus>> | CliSetupStatus>(),
    stream: stream<[engine: string, action: string], SetupEvent>("setup", (engine, action) => ({ engine, action })),
    input: request<(engine: string, text: string) => boolean>(),
  },
  openExternal: request<(url: string) => boolean>(),
}
