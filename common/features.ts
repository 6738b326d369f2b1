import type { CliEngineId } from "./records/chat.ts"

/** What this build has switched on. */
export const FEATURES = {
  /** The command-line agents that may answer in a chat. */
  cliEngines: [] as readonly CliEngineId[],
  /** The page talks to an imitation of the account's server in its own memory. */
  demo: false as boolean,
  /** A personal model that the server trains for the account or a team. */
  vrel: false as boolean,
  // The driver of the tests switches on what it wants to try, before any other code runs.
  ...(globalThis as { __pmrFeatures?: object }).__pmrFeatures,
}

/** The page is built to run in a plain browser, without a host. */
export const isBrowserBuild = false as boolean
