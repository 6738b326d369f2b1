import type { CliEngine } from "../../models/engines.ts"
import type { CliSetupState } from "../../state/cliSetup.ts"
import type { ChipTone } from "./StatusChip.tsx"

/** What the card of an engine says, and what its button does. */
export interface EngineCard {
  readonly chip: string
  readonly tone: ChipTone
  readonly line: string
  readonly button: { readonly label: string; readonly action: "connect" | "login"; readonly isMain: boolean } | null
}

export function engineCard(setup: CliSetupState, { tagline }: Pick<CliEngine, "tagline">): EngineCard {
  const { supported, phase, reason } = setup
  if (!supported) {
    const line = reason || "Not available on this platform."
    return { chip: "macOS / Linux only", tone: "muted", line, button: null }
  }
  const card = restingCard(setup, tagline)
  return phase === "connecting" ? { ...card, chip: "Setting up…", tone: "info", button: null } : card
}

const connect = { label: "Connect", action: "connect", isMain: true } as const
const signIn = { label: "Sign in", action: "login", isMain: true } as const

export const isReady = ({ installed, signedIn, phase }: CliSetupState): boolean =>
  installed && signedIn === true && phase !== "error"

function restingCard(setup: CliSetupState, tagline: string): EngineCard {
  const { installed, signedIn, version } = setup
  if (isReady(setup)) {
    const again = { label: "Re-connect", action: "login", isMain: false } as const
    return { chip: "Connected", tone: "success", line: version ? `Ready · ${version}` : "Ready to use.", button: again }
  }
  if (!installed) {
    const line = "One click installs it and signs you in with your subscription."
    return { chip: "Not installed", tone: "muted", line, button: connect }
  }
  if (signedIn === "unknown") {
    return { chip: "Installed", tone: "warning", line: "Installed. Sign in if it doesn’t respond.", button: signIn }
  }
  if (signedIn) return { chip: "Not signed in", tone: "warning", line: tagline, button: connect }
  const line = "Installed - one quick sign-in and you’re set."
  return { chip: "Not signed in", tone: "warning", line, button: signIn }
}
