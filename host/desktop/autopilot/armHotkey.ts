import { randomUUID } from "node:crypto"
import { messageOf } from "../../../common/failure.ts"
import type { AutopilotTrigger } from "../../../common/records/autopilot.ts"
import type { ScreenDriver } from "../screen/driver.ts"
import { keyNames } from "../screen/keyNames.ts"
import type { ArmedTrigger, TriggerContext } from "./armTriggers.ts"

const AGAIN_MS = 1000

export function armHotkey(keys: string, screen: ScreenDriver, { fire, onChange }: TriggerContext): ArmedTrigger {
  const name = randomUUID()
  let state: AutopilotTrigger = { kind: "hotkey", status: "starting", reason: "starting" }
  let again: NodeJS.Timeout | undefined

  async function grab(): Promise<void> {
    state = await screen.grab(name, keyNames(keys)).then(
      () => ({ kind: "hotkey", status: "armed" }),
      (error) => ({ kind: "hotkey", status: "unavailable", reason: messageOf(error).replace(/\.$/, "") }),
    )
    onChange()
  }

  const stopListening = screen.onEvent((event) => {
    if (event.event === "hotkey" && event.name === name) fire({ kind: "hotkey" })
    // The keys have gone with the process that held them.
    if (event.event === "ended" && state.status === "armed") again = setTimeout(grab, AGAIN_MS).unref()
  })
  return {
    state: () => state,
    settled: grab(),
    stop() {
      stopListening()
      clearTimeout(again)
      void screen.ungrab(name).catch(() => {}) // a helper that has ended holds no keys
    },
  }
}
