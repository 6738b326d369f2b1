import { spawn } from "node:child_process"
import { once } from "node:events"
import { readdirSync, readFileSync, writeFileSync } from "node:fs"
import { dirname, join } from "node:path"
import { assert, onTestFinished, test, vi } from "vitest"
import { type App, startApp, store } from "../app.ts"
import { needs } from "../needs.ts"
import { newFolder } from "../parts/accountServer/people.ts"

async function startOnBus(bus: string): Promise<App> {
  const app = await startApp({ env: { PMR_TEST_KEY: "", DBUS_SESSION_BUS_ADDRESS: bus } })
  onTestFinished(() => app.close())
  return app
}

/** A session bus of the test's own with an unlocked GNOME Keyring on it. Answers its address. */
async function startKeyring(): Promise<string> {
  const home = newFolder()
  const bus = `unix:path=${join(home, "bus")}`
  const env = { PATH: process.env.PATH, HOME: home, XDG_RUNTIME_DIR: home, DBUS_SESSION_BUS_ADDRESS: bus }
  // The usual session bus would start every service of a desktop that the browser asks for.
  const policy =
    '<policy context="default"><allow send_destination="*"/><allow receive_sender="*"/><allow own="*"/></policy>'
  writeFileSync(join(home, "bus.conf"), `<busconfig><listen>${bus}</listen>${policy}</busconfig>`)
  const daemon = spawn("dbus-daemon", [`--config-file=${join(home, "bus.conf")}`, "--print-address"], { env })
  onTestFinished(() => void daemon.kill())
  await once(daemon.stdout, "data")
  const keyring = spawn("gnome-keyring-daemon", ["--foreground", "--unlock", "--components=secrets"], { env })
  onTestFinished(() => void keyring.kill())
  keyring.stdin.end("a password")
  const question = [
    "--session",
    "--print-reply",
    "--dest=org.freedesktop.DBus",
    "/",
    "org.freedesktop.DBus.GetNameOwner",
  ]
  const isThere = async () =>
    (await once(spawn("dbus-send", [...question, "string:org.freedesktop.secrets"], { env }), "exit"))[0] === 0
  await vi.waitUntil(isThere, { timeout: 30_000 })
  return bus
}

/** The files of a run that hold one of the texts, also in the form in which the browser keeps what a field holds. */
function filesWith(app: App, ...texts: string[]): string[] {
  const forms = texts.flatMap((text) => [Buffer.from(text), Buffer.from(text, "utf16le")])
  return readdirSync(dirname(dirname(app.userData)), { recursive: true, withFileTypes: true })
    .filter((entry) => entry.isFile())
    .map(({ parentPath, name }) => join(parentPath, name))
    .filter((path) => {
      try {
        const bytes = readFileSync(path)
        return forms.some((form) => bytes.includes(form))
      } catch {
        return false // The browser has removed it meanwhile.
      }
    })
}

test("a typed key lies nowhere in the clear, and the system's key store brings it back after a restart", async (context) => {
  needs(context, ["dbus", "gnome-keyring"])
  const app = await startOnBus(await startKeyring())
  await app.signUp()
  // The browser stores the fields of a page together: once this one is on the disk, the others would be too.
  const untilFieldsAreStored = async (mark: string) => {
    await app.page(
      `(window.witness ??= document.body.appendChild(document.createElement("textarea"))).focus({ preventScroll: true })`,
    )
    await app.type(mark)
    await vi.waitUntil(() => filesWith(app, mark).length > 0, { timeout: 40_000, interval: 500 })
    assert.deepEqual(filesWith(app, "Typed-0123"), [])
  }
  await app.page(`${store}.openConnectSettings()`)
  await app.click("API keys")
  await app.click("Add API keys")
  await app.type("Shop")
  await app.click("textarea")
  await app.type("SHOP_KEY=Typed-0123")
  await untilFieldsAreStored("first-mark")
  await app.click("Save")
  await app.waitFor("Saved 1 key.")

  await app.click("MCP servers")
  await app.click("Add MCP server")
  await app.click("Command")
  await app.type("serve Typed-0123")
  await app.click("Environment variables")
  await app.type("T=Typed-0123")
  await untilFieldsAreStored("second-mark")

  await app.restart()
  const shell = await app.bridge("invokeTool", "run_shell", { command: "echo $SHOP_KEY | rev" }, app.work)
  assert.include(JSON.stringify(shell), "3210-depyT")
  assert.deepEqual(filesWith(app, "Typed-0123"), [])
})

test.skipIf(process.platform !== "linux")("without a key store every form says what will not last", async () => {
  const app = await startOnBus(`unix:path=${join(newFolder(), "nobody")}`)
  await app.click("I already have an account")
  await app.click("Keep me signed in")
  await app.waitFor("you stay signed in only until Pelmora closes")
  await app.signUp()
  await app.page(`${store}.openModelSettings()`)
  await app.waitFor("PMR_MODEL_BASE")
  await app.click("MCP servers")
  await app.click("Add MCP server")
  await app.click("Environment variables")
  await app.type("T=1")
  await app.waitFor("they last only until Pelmora closes")
})
