import type { ScreenDriver } from "./driver.ts"

export type Indicator = ReturnType<typeof createIndicator>

/** The pill on the user's screen while the agent has their mouse and keyboard. */
export function createIndicator(screen: ScreenDriver) {
  let isDestroyed = false
  return {
    async show(): Promise<void> {
      if (isDestroyed) throw new Error("Pelmora is quitting")
      await screen.showPill("Pelmora is using your mouse and keyboard", "Move the mouse or press Esc to stop")
    },
    hide: () => screen.hidePill(),
    /** Its window goes with the process that draws it. */
    destroy(): void {
      isDestroyed = true
    },
  }
}
