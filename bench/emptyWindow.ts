import { mkdirSync, writeFileSync } from "node:fs"
import { join } from "node:path"
import { createShell } from "../host/shell/createShell.ts"

const EMPTY_PAGE = "<!doctype html><title>Empty</title>"

/**
 * How long the same browser takes to open the same kind of window with nothing in it, in milliseconds. `folder` keeps
 * its profile between the rounds, because the first start of a browser is always slow.
 */
export async function openEmptyWindow(folder: string): Promise<number> {
  mkdirSync(folder, { recursive: true })
  writeFileSync(join(folder, "index.html"), EMPTY_PAGE)
  const start = performance.now()
  const shell = createShell({
    pageFolder: folder,
    pageScript: "",
    browserPath: process.env.PMR_BROWSER,
    headless: true,
    fullPace: true,
    exit() {},
  })
  shell.paths.setUserData(folder)
  const window = await shell.windows.create({
    width: 1320,
    height: 860,
    minWidth: 720,
    minHeight: 480,
    show: true,
    background: "#0B0C10",
    title: "Empty",
    icon: "",
    development: false,
    fullPace: true,
    openOutside() {},
  })
  await window.evaluate("new Promise((resolve) => requestAnimationFrame(() => setTimeout(resolve)))")
  const elapsed = performance.now() - start
  await shell.life.quit()
  return elapsed
}
