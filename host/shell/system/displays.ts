import type { Protocol } from "devtools-protocol"
import type { Session } from "../protocol/connection.ts"
import type { Displays, Rect } from "../shell.ts"

export function createDisplays(browser: () => Promise<Session>): Displays {
  const readScreens = async () => (await (await browser()).send("Emulation.getScreenInfos")).screenInfos
  return {
    async primaryWorkArea() {
      const screens = await readScreens()
      return workAreaOf(screens.find((screen) => screen.isPrimary) ?? screens[0])
    },
    async workAreaFor(bounds) {
      const screens = await readScreens()
      const [best] = screens.map(workAreaOf).sort((one, other) => commonArea(other, bounds) - commonArea(one, bounds))
      return best ?? workAreaOf(undefined)
    },
  }
}

function workAreaOf(screen: Protocol.Emulation.ScreenInfo | undefined): Rect {
  if (!screen) throw new Error("There is no display.")
  return { x: screen.availLeft, y: screen.availTop, width: screen.availWidth, height: screen.availHeight }
}

function commonArea(one: Rect, other: Rect): number {
  const width = Math.min(one.x + one.width, other.x + other.width) - Math.max(one.x, other.x)
  const height = Math.min(one.y + one.height, other.y + other.height) - Math.max(one.y, other.y)
  return Math.max(width, 0) * Math.max(height, 0)
}
