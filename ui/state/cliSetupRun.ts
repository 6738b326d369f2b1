import type { CliSetupStatus, SetupEvent } from "../../common/records/terminals.ts"
import { getBridge } from "../bridge.ts"
import { type CliSetupState, freshSetupRun, reduceSetupEvent, SETUP_TARGET_NAMES, SETUP_TARGETS } from "./cliSetup.ts"
import type { GetState, SetState } from "./slice.ts"

export type SetupAction = "install" | "login" | "connect" | "update"
type Setups = Readonly<Record<string, CliSetupState>>

/** Starts a set-up run of one tool, unless one is under way. */
export function startCliSetup(
  set: SetState,
  get: GetState,
  id: string,
  action: SetupAction,
  onDone?: (event: SetupEvent & { readonly type: "done" }) => void,
): void {
  const stream = getBridge()?.setup?.stream
  if (!stream || !get().cliSetup[id] || get().cliSetup[id]?.phase === "connecting") return
  const change = (edit: (state: CliSetupState) => CliSetupState) =>
    set(({ cliSetup }) => ({ cliSetup: { ...cliSetup, [id]: edit(cliSetup[id]!) } }))

  change((state) => ({ ...state, ...freshSetupRun, phase: "connecting" }))
  const cancel = stream(id, action, (event) => {
    change((state) => reduceSetupEvent(state, event))
    if (event.type === "error") void get().diagnoseSetup(id)
    if (event.type !== "done") return
    void get().refreshCliSetup()
    onDone?.(event)
  })
  change((state) => ({ ...state, cancel }))
}

/** Takes over what the host found out. Tools without an answer stay as they are. */
export function withSetupStatus(setups: Setups, answer: Readonly<Record<string, unknown>> | CliSetupStatus): Setups {
  const found = answer as Readonly<Record<string, CliSetupStatus | undefined>>
  const checked = SETUP_TARGETS.flatMap((id) => {
    const status = found[id]
    const state = setups[id]
    if (!status || !state) return []
    const { supported, installed, signedIn, version, reason, sunset } = status
    const { version: _version, reason: _reason, ...rest } = state
    const next: CliSetupState = {
      ...rest,
      supported: Boolean(supported),
      installed: Boolean(installed),
      signedIn,
      ...(version ? { version } : {}),
      ...(reason ? { reason } : {}),
      sunset: sunset ?? null,
      loaded: true,
    }
    return [[id, next] as const]
  })
  return { ...setups, ...Object.fromEntries(checked) }
}

// ---- help with a failed run ----

const MAX_LOG_CHARS = 2_000

export const SETUP_HELP_PROMPT =
  "You are a setup troubleshooter for the Pelmora desktop app. The user clicked one button to auto-install and sign in to a command-line tool, and it failed. Using the OS and captured log, give the SHORTEST set of concrete, copy-pasteable steps that will fix it — usually 1 to 3 steps. Be specific to the actual error (e.g. install a missing prerequisite like Node.js, repair PATH, accept a Windows UAC prompt, run a re-auth command). Number the steps. Put any command on its own line wrapped in backticks. No preamble, no headings, no markdown bold — just the numbered steps. End with one short line telling them they can press Retry on the card afterward."

export function setupProblem(id: string, { error, lastLog }: CliSetupState, system: string): string {
  return [
    `App connector: ${SETUP_TARGET_NAMES[id] ?? id} (command: ${id})`,
    `Operating system: ${system}`,
    "What failed: automatic install / sign-in from Pelmora's Connections → Apps",
    error ? `Error shown to the user: ${error}` : "",
    lastLog ? `Captured terminal log (tail):\n${lastLog.slice(-MAX_LOG_CHARS)}` : "",
  ]
    .filter(Boolean)
    .join("\n\n")
}
