import { createServer } from "node:http"
import type { AddressInfo } from "node:net"
import { assert, onTestFinished, test, vi } from "vitest"
import { startApp } from "../app.ts"
import { startDisplay } from "../display.ts"
import { needs } from "../needs.ts"
import { DESKTOP_PACKAGES } from "./form.ts"

const LIST_WINDOWS = `
import gi
gi.require_version("Atspi", "2.0")
from gi.repository import Atspi
desktop = Atspi.get_desktop(0)
for program in [desktop.get_child_at_index(n) for n in range(desktop.get_child_count())]:
    for n in range(program.get_child_count()):
        print(program.get_child_at_index(n).get_name())
`

test("a screen reader finds the window, and nothing of the browser that works out of sight", async (context) => {
  needs(context, DESKTOP_PACKAGES)
  const display = await startDisplay()
  onTestFinished(() => display.close())
  const site = createServer((_, response) => response.end("<title>Trains</title><input autofocus>"))
  await new Promise<void>((resolve) => site.listen(0, "127.0.0.1", resolve))
  onTestFinished(() => void site.close())
  // As the desktop says it to each program while a screen reader runs.
  const app = await startApp({ ...display.withWindow, env: { ...display.env, GNOME_ACCESSIBILITY: "1" } })
  onTestFinished(() => app.close())
  const url = `http://127.0.0.1:${(site.address() as AddressInfo).port}`
  const opened = await app.bridge<{ title?: string }>("browser.open", "chat", { url, screenshot: false })
  assert.equal(opened.title, "Trains")
  const windows = () => display.run("/usr/bin/python3", "-c", LIST_WINDOWS)
  const found = await vi.waitUntil(windows, { timeout: 45_000, interval: 500 })
  assert.deepEqual(found.split("\n"), ["Pelmora"])
})
