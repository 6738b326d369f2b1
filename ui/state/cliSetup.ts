import type { CliEngineId } from "../../common/records/chat.ts"
import type { CliSetupStatus, SetupEvent } from "../../common/records/terminals.ts"
import { remoteConnectorIds, remoteConnectors } from "../models/connectors.ts"
import { CLI_ENGINES, enabledCliEngines } from "../models/engines.ts"

export interface SetupStep {
  readonly id: string
  readonly state: string
  readonly label: string
}

/** Where the set-up of one tool stands. */
export interface CliSetupState {
  readonly supported: boolean
  readonly installed: boolean
  readonly signedIn: boolean | "unknown"
  readonly version?: string
  /** Why the tool is not supported here. */
  readonly reason?: string
  readonly sunset?: CliSetupStatus["sunset"]
  /** The host has been asked at least once. */
  readonly loaded: boolean
  readonly phase: "idle" | "connecting" | "done" | "error"
  readonly steps: readonly SetupStep[]
  readonly authUrl: string | null
  readonly authCodeRequired: boolean
  readonly error: string | null
  readonly lastLog: string
  readonly fixSteps: string | null
  readonly diagnosing: boolean
  /** Stops the running set-up. */
  readonly cancel: (() => void) | null
}

const MAX_LOG_CHARS = 4_000

/** The fields that every run begins with. */
export const freshSetupRun = {
  steps: [],
  authUrl: null,
  authCodeRequired: false,
  error: null,
  lastLog: "",
  fixSteps: null,
  diagnosing: false,
  cancel: null,
} as const satisfies Partial<CliSetupState>

export const emptyCliSetup: CliSetupState = {
  supported: true,
  installed: false,
  signedIn: false,
  loaded: false,
  phase: "idle",
  ...freshSetupRun,
}

export function initialCliSetup(): Readonly<Record<string, CliSetupState>> {
  const ids = [...Object.keys(CLI_ENGINES), ...remoteConnectorIds]
  return Object.fromEntries(ids.map((id) => [id, emptyCliSetup]))
}

/** What can be set up: the engines that are switched on, then the connected apps. */
export const SETUP_TARGETS: readonly string[] = [...enabledCliEngines, ...remoteConnectorIds]

const engineNames: Record<CliEngineId, string> = { claude: "Claude Code", codex: "ChatGPT", grok: "xAI Grok" }

export const SETUP_TARGET_NAMES: Readonly<Record<string, string>> = {
  ...engineNames,
  ...Object.fromEntries(remoteConnectors.map(({ id, name }) => [id, name])),
}

/** Folds one event of a set-up run into the tool's state. */
export function reduceSetupEvent(state: CliSetupState, event: SetupEvent): CliSetupState {
  switch (event.type) {
    case "status":
      return { ...state, steps: withStep(state.steps, { id: event.step, state: event.state, label: event.label }) }
    case "log":
      return { ...state, lastLog: (state.lastLog + event.text).slice(-MAX_LOG_CHARS) }
    case "auth_url":
      return { ...state, authUrl: event.url || null }
    case "auth_code_required":
      return { ...state, authCodeRequired: true }
    case "done":
      return {
        ...state,
        phase: "done",
        error: null,
        authCodeRequired: false,
        ...(typeof event.installed === "boolean" ? { installed: event.installed } : {}),
        ...(event.signedIn !== undefined ? { signedIn: event.signedIn } : {}),
        ...(event.version ? { version: event.version } : {}),
      }
    case "error":
      return { ...state, phase: "error", error: event.error || "Something went wrong.", authCodeRequired: false }
    default:
      return state
  }
}

function withStep(steps: readonly SetupStep[], step: SetupStep): readonly SetupStep[] {
  return steps.some(({ id }) => id === step.id)
    ? steps.map((known) => (known.id === step.id ? step : known))
    : [...steps, step]
}
