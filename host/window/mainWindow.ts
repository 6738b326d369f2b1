import { join } from "node:path"
import type { Host } from "../host.ts"
import type { MainWindow, Rect } from "../shell/shell.ts"
import { openExternal } from "./openExternal.ts"

export const MIN_SIZE = { width: 720, height: 480 }
const ICON_PNG = "build/icon.png"

export async function createWindow(host: Host): Promise<MainWindow> {
  const { shell, launch } = host
  const { paths, displays, windows } = shell
  const workArea = launch.tile && (await displays.primaryWorkArea().catch(() => null))
  const window = await windows.create({
    bounds: launch.tile && workArea ? tileBounds(launch.tile, workArea) : undefined,
    width: 1320,
    height: 860,
    minWidth: MIN_SIZE.width,
    minHeight: MIN_SIZE.height,
    show: !launch.harness || launch.harness.show,
    background: "#0B0C10",
    title: "Pelmora",
    icon: join(paths.app(), ICON_PNG),
    development: launch.isDev,
    fullPace: launch.harness !== null,
    openOutside: (url) => void openExternal(host, url),
  })
  window.onMaximizedChanged((maximized) => host.push("onMaximizedChanged", maximized))
  return window
}

/** Half of the screen, or as much of it as the window needs. */
export function tileBounds(half: "left" | "right", { x, y, width, height }: Rect): Rect {
  const tileWidth = Math.max(Math.floor(width / 2), MIN_SIZE.width)
  return { x: half === "left" ? x : x + width - tileWidth, y, width: tileWidth, height }
}
