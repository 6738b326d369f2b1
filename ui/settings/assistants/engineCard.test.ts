import { expect, test } from "vitest"
import { type CliSetupState, emptyCliSetup } from "../../state/cliSetup.ts"
import { engineCard } from "./engineCard.ts"

const cases: readonly (readonly [Partial<CliSetupState>, string])[] = [
  [{}, "Not installed | One click installs it and signs you in with your subscription. | Connect"],
  [{ installed: true }, "Not signed in | Installed - one quick sign-in and you’re set. | Sign in"],
  [{ installed: true, signedIn: "unknown" }, "Installed | Installed. Sign in if it doesn’t respond. | Sign in"],
  [{ installed: true, signedIn: true, version: "2.1" }, "Connected | Ready · 2.1 | Re-connect"],
  [{ installed: true, signedIn: true, phase: "error" }, "Not signed in | On your plan | Connect"],
  [{ installed: true, signedIn: true, phase: "connecting" }, "Setting up… | Ready to use. | "],
  [{ supported: false, reason: "Only in WSL2." }, "macOS / Linux only | Only in WSL2. | "],
]

test.each(cases)("a tool with %j reads %s", (setup, expected) => {
  const { chip, line, button } = engineCard({ ...emptyCliSetup, ...setup }, { tagline: "On your plan" })
  expect(`${chip} | ${line} | ${button?.label ?? ""}`).toBe(expected)
})
