import { join } from "node:path"
import type { Host } from "../host.ts"
import type { MainWindow, Rect, Spelling } from "../shell/shell.ts"
import { openExternal } from "./openExternal.ts"

export const MIN_SIZE = { width: 720, height: 480 }

export async function createMainWindow(host: Host): Promise<MainWindow> {
  const { shell, launch } = host
  const { life, paths, displays, spelling, windows } = shell
  if (life.platform !== "darwin") chooseSpellingLanguage(spelling, life.locale)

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
    icon: join(paths.app(), "build", "icon.png"),
    development: launch.development,
    fullPace: launch.harness !== null,
    openOutside: (url) => void openExternal(host, url),
  })
  window.onMaximizedChanged((maximized) => host.push("onMaximizedChanged", maximized))
  return window
}

export function tileBounds(half: "left" | "right", { x, y, width, height }: Rect): Rect {
  const tileWidth = Math.floor(width / 2)
  return { x: half === "left" ? x : x + width - tileWidth, y, width: tileWidth, height }
}

function chooseSpellingLanguage(spelling: Spelling, locale: string): void {
  try {
    spelling.use(spellingLanguage(locale || "en-US", spelling.offered()))
  } catch (error) {
    console.warn("spellchecker language setup failed; using the default", (error as Error).message)
  }
}

export function spellingLanguage(locale: string, offered: readonly string[]): string {
  const base = (language: string) => language.split("-")[0]
  if (offered.includes(locale)) return locale
  return offered.find((language) => base(language) === base(locale)) ?? "en-US"
}
