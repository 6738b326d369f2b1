import type { UpdaterState } from "../../common/records/reports.ts"
import type { Host } from "../host.ts"
import type { UpdateEvent } from "../shell/shell.ts"

const FIRST_CHECK_DELAY_MS = 12_000
const CHECK_INTERVAL_MS = 4 * 60 * 60_000

/** Keeps an installed application up to date, and the page informed. Any other run never updates itself. */
export function initAutoUpdater(host: Host): void {
  const { life, updates } = host.shell
  let lastState: UpdaterState = { state: life.packaged ? "idle" : "dev" }
  host.handle("updater.getState", () => ({ ...lastState, current: life.version }))

  if (!life.packaged || !updates) {
    const answer: UpdaterState = life.packaged ? { state: "error", message: "updater unavailable" } : lastState
    host.handle("updater.check", () => answer)
    host.handle("updater.restart", () => false)
    return
  }

  updates.on((event) => {
    if (event.type === "error") console.warn("[updater]", event.message)
    lastState = stateAfter(event)
    host.push("updater.onState", lastState)
  })

  let isChecking = false
  async function check(): Promise<void> {
    if (isChecking) return
    isChecking = true
    await updates?.check().catch((error: Error) => console.warn("[updater] check failed", error.message))
    isChecking = false
  }

  host.handle("updater.check", () => {
    void check()
    return { state: "checking" }
  })
  host.handle("updater.restart", () => {
    try {
      updates.quitAndInstall()
      return true
    } catch {
      return false
    }
  })
  host.onReady(() => {
    const timers = [setTimeout(check, FIRST_CHECK_DELAY_MS), setInterval(check, CHECK_INTERVAL_MS)]
    for (const timer of timers) timer.unref()
  })
}

function stateAfter(event: UpdateEvent): UpdaterState {
  switch (event.type) {
    case "checking":
      return { state: "checking" }
    case "available":
      return { state: "available", version: event.version }
    case "none":
      return { state: "not-available", version: event.version }
    case "progress":
      return {
        state: "downloading",
        percent: Math.round(event.percent ?? 0),
        bytesPerSecond: event.bytesPerSecond ?? 0,
        transferred: event.transferred ?? 0,
        total: event.total ?? 0,
      }
    case "downloaded":
      return { state: "ready", version: event.version }
    case "error":
      return { state: "error", message: event.message || "update failed" }
  }
}
