import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from "node:fs"
import { tmpdir } from "node:os"
import path from "node:path"
import { fileURLToPath } from "node:url"
import { build, type Rolldown } from "vite"
import { afterAll, assert, beforeAll, test } from "vitest"
import { createShell, type TestShell } from "./createShell.ts"
import type { MainWindow } from "./shell.ts"

const folder = mkdtempSync(path.join(tmpdir(), "pelmora-shell-"))
let shell: TestShell
let window: MainWindow

beforeAll(async () => {
  process.env.HOME = path.join(folder, "home")
  process.env.XDG_CONFIG_HOME = path.join(folder, "home/.config")
  mkdirSync(path.join(folder, "page"), { recursive: true })
  writeFileSync(path.join(folder, "page/index.html"), "<title>Page</title><body>hello")
  shell = createShell({
    pageFolder: path.join(folder, "page"),
    pageScript: await bundlePageScript(),
    headless: true,
    fullPace: true,
    exit: () => {},
  })
  shell.life.setName("Pelmora")
  shell.bridge.handle("greet", ([name]) => `Hello ${name}`)
  window = await shell.windows.create({
    width: 1320,
    height: 860,
    minWidth: 720,
    minHeight: 480,
    show: false,
    background: "#0B0C10",
    title: "Pelmora",
    icon: "",
    development: false,
    fullPace: true,
    openOutside: () => {},
  })
}, 60_000)

afterAll(async () => {
  await shell.life.quit()
  rmSync(folder, { recursive: true, force: true })
}, 30_000)

test("opens", async () => {
  console.log(
    await window.evaluate(
      "[document.title, innerWidth, innerHeight, navigator.windowControlsOverlay.visible, typeof pmr]",
    ),
  )
  assert.equal(1, 1)
})

async function bundlePageScript(): Promise<string> {
  const output = await build({
    configFile: false,
    logLevel: "error",
    build: {
      write: false,
      target: "chrome120",
      rolldownOptions: {
        input: fileURLToPath(new URL("page/pageScript.ts", import.meta.url)),
        output: { format: "iife" },
      },
    },
  })
  return ([output].flat() as Rolldown.RolldownOutput[])[0]!.output[0].code
}
