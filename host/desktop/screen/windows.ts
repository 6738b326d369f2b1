import { readFile } from "node:fs/promises"
import { runTool } from "./runTool.ts"

export interface ScreenWindow {
  readonly title: string
  /** Its program. */
  readonly process: string
  readonly pid: number
  readonly hwnd: number
  readonly x: number
  readonly y: number
  readonly w: number
  readonly h: number
  readonly foreground: boolean
}

const LINE = /^(0x\w+)\s+-?\d+\s+(\d+)\s+(-?\d+)\s+(-?\d+)\s+(\d+)\s+(\d+)\s+\S+\s+\S+ ?(.*)$/

/** The open windows. */
export async function listWindows(): Promise<readonly ScreenWindow[]> {
  const [list, active] = await Promise.all([
    runTool("wmctrl", ["-lpGx"]),
    runTool("xdotool", ["getactivewindow"]).catch(() => ""), // there may be none
  ])
  const found = list.split("\n").flatMap((line) => {
    const [, id, pid, x, y, w, h, title = ""] = LINE.exec(line) ?? []
    return id
      ? [{ hwnd: Number(id), pid: Number(pid), x: Number(x), y: Number(y), w: Number(w), h: Number(h), title }]
      : []
  })
  return Promise.all(
    found.map(async (window) => ({
      ...window,
      process: (await readFile(`/proc/${window.pid}/comm`, "utf8").catch(() => "")).trim(),
      foreground: window.hwnd === Number(active),
    })),
  )
}

/** By a part of its title or by its program; without a name the one in front. */
export async function findWindow(name: string): Promise<ScreenWindow | undefined> {
  const windows = await listWindows()
  if (!name) return windows.find(({ foreground }) => foreground)
  const wanted = name.toLowerCase()
  const found =
    windows.find(({ title }) => title.toLowerCase().includes(wanted)) ??
    windows.find(({ process }) => process.toLowerCase() === wanted)
  if (!found) throw new Error(`No open window is called "${name}".`)
  return found
}
