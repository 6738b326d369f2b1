import { type ChildProcess, spawn } from "node:child_process"
import { existsSync, mkdtempSync, rmSync } from "node:fs"
import { tmpdir } from "node:os"
import { join } from "node:path"
import { setTimeout as wait } from "node:timers/promises"
import { assert, test, vi } from "vitest"
import { createFakeHost } from "../../../test/fakeHost.ts"
import { register as registerCredentials } from "../../credentials/index.ts"
import { registerScreen } from "./index.ts"
import { keyName } from "./input.ts"

test("keys have their names of the X server", () => {
  const names = ["Ctrl+S", "Enter", "cmd+Shift+ArrowLeft", "+", "F5", "a"]
  assert.deepEqual(names.map(keyName), ["ctrl+S", "Return", "super+shift+Left", "plus", "F5", "a"])
})

const programs = ["Xvfb", "openbox", "zenity", "dbus-daemon", "convert", "wmctrl", "xdotool"].map(
  (name) => `/usr/bin/${name}`,
)
const describes = "/usr/lib/x86_64-linux-gnu/girepository-1.0/Atspi-2.0.typelib"

// A desktop in memory, on computers that can have one.
test.runIf([...programs, describes].every((path) => existsSync(path)))(
  "fills in a form on the screen",
  async () => {
    const folder = mkdtempSync(join(tmpdir(), "pelmora-screen-"))
    const screen = 90 + (process.pid % 100)
    const started: ChildProcess[] = []
    const start = (program: string, ...args: string[]) => {
      const child = spawn(program, args, { stdio: ["ignore", "pipe", "ignore"], env: process.env })
      started.push(child)
      return child
    }
    Object.assign(process.env, {
      HOME: folder,
      DISPLAY: `:${screen}`,
      GTK_MODULES: "gail:atk-bridge",
    })
    delete process.env.XDG_SESSION_TYPE
    try {
      start("Xvfb", process.env.DISPLAY as string, "-screen", "0", "1280x800x24")
      const bus = start("dbus-daemon", "--session", "--print-address", "--nofork")
      process.env.DBUS_SESSION_BUS_ADDRESS = await new Promise((resolve) =>
        bus.stdout?.once("data", (address) => resolve(String(address).trim())),
      )
      await vi.waitFor(() => assert.isTrue(existsSync(`/tmp/.X11-unix/X${screen}`)), 5000)
      start("openbox")
      const form = start(
        "zenity",
        "--forms",
        "--title=Travel form",
        "--text=Trip",
        "--add-entry=City",
        "--add-password=Code",
      )
      let answer = ""
      form.stdout?.on("data", (text) => {
        answer += text
      })

      using host = createFakeHost()
      registerCredentials(host.host)
      registerScreen(host.host)
      const ask = (name: string, options = {}) =>
        host.request(`desktop.${name}`, options) as Promise<Record<string, unknown>>
      let seen = await ask("windows")
      for (let tries = 0; !JSON.stringify(seen).includes("Travel form") && tries < 50; tries++) {
        await wait(200)
        seen = await ask("windows")
      }
      assert.deepEqual(await ask("resolve", { actions: [{ window: "Travel" }] }), {
        ok: true,
        apps: [{ process: "zenity" }],
      })

      const { screenshot, marks, markedWindow, width } = await ask("screenshot", { window: "travel", max_width: 200 })
      assert.match(screenshot as string, /^data:image\/png;base64,/)
      assert.deepEqual([markedWindow, width], [{ title: "Travel form" }, 200])
      const controls = marks as { n: number; type: string; name: string }[]
      assert.includeMembers(
        controls.map(({ name }) => name),
        ["Cancel", "OK"],
      )
      const city = controls.find(({ type }) => type === "text")?.n

      const first = await ask("act", {
        window: "travel",
        actions: [{ type: "type", mark: city, text: "Bern" }, { type: "press", key: "Tab" }, { type: "wait" }],
      })
      const results = first.results as { ok: boolean; error?: string; skipped?: boolean }[]
      assert.deepEqual(
        results.map(({ ok, skipped = false }) => [ok, skipped]),
        [
          [true, false],
          [false, false],
          [false, true],
        ],
      )
      assert.include(results[1]?.error, "allow_mouse")
      assert.isFalse(first.foregroundUsed)

      const typed = { type: "type", mark: city, text: " now", mode: "foreground" }
      const second = await ask("act", {
        window: "travel",
        allow_mouse: true,
        actions: [typed, { type: "click", name: "OK" }],
        screenshot: false,
      })
      assert.deepInclude(second, { ok: true, foregroundUsed: true })
      await new Promise((resolve) => (form.exitCode === null ? form.once("close", resolve) : resolve(null)))
      assert.equal(answer.trim(), "Bern now|")
    } finally {
      for (const child of started.reverse()) child.kill()
      rmSync(folder, { recursive: true, force: true, maxRetries: 10 })
    }
  },
  60_000,
)
