import { existsSync, mkdirSync, readdirSync, readFileSync, rmSync, writeFileSync } from "node:fs"
import { createServer } from "node:http"
import type { AddressInfo } from "node:net"
import { join } from "node:path"
import { assert, expect, test } from "vitest"
import type { ScriptTurn } from "../server/scriptedModel.ts"
import { type App, type AppOptions, settled, startApp, store } from "./app.ts"

async function withApp(options: AppOptions, use: (app: App) => Promise<void>): Promise<void> {
  const app = await startApp(options)
  try {
    await use(app)
    assert.deepEqual(await app.errors(), [])
  } finally {
    await app.close()
  }
}

const chats = `Object.values(${store}.chats)`

test("the account and the chats are there again after a restart, and after a crash", () =>
  withApp({}, async (app) => {
    await app.signUp()
    await app.waitFor("New chat")
    const id = await app.page<string>(`${store}.createChat()`)
    await app.page(`${store}.renameChat(${JSON.stringify(id)}, "Garden plans")`)
    mkdirSync(join(app.home, ".claude"), { recursive: true })
    writeFileSync(join(app.home, ".claude/settings.json"), '{"fastMode": true}')
    await app.restart()
    await app.waitFor("Garden plans")
    assert.equal(await app.page(`${store}.account.email`), "ada@example.org")
    // Also while no command-line engine is switched on, a start learns what is set up.
    await app.waitUntil(`Object.values(${store}.cliSetup).some(({ loaded }) => loaded) && ${store}.claudeFastMode`)

    await app.page(`${store}.renameChat(${JSON.stringify(id)}, "Garden and pond")`)
    const file = join(app.userData, "appstate/chats", `${id}.json`)
    await expect.poll(() => readFileSync(file, "utf8"), { timeout: 5000 }).toContain("Garden and pond")
    await app.kill()
    await app.start()
    await app.waitFor("Garden and pond")
  }))

test("damaged files in the user-data folder are set aside and the rest is shown", () => {
  const chat = { id: "c1", projectId: "p1", title: "Survivor", model: "auto", messages: [], artifacts: [] }
  const prepare = (userData: string) => {
    const chatFolder = join(userData, "appstate/chats")
    mkdirSync(chatFolder, { recursive: true })
    writeFileSync(join(userData, "layout.json"), '{"settings": ')
    writeFileSync(join(userData, "secrets.json"), "\u0000\u0000")
    writeFileSync(join(userData, "appstate/meta.json"), "")
    writeFileSync(join(chatFolder, "c1.json"), JSON.stringify({ ...chat, createdAt: 1, updatedAt: 1 }))
    writeFileSync(join(chatFolder, "c2.json"), '{"id": "c2", "messages": [')
    writeFileSync(join(chatFolder, "holiday.json"), "[1, 2, 3]")
  }
  return withApp({ prepare }, async (app) => {
    await app.signUp()
    await app.waitFor("Survivor")
    assert.deepEqual(await app.page(`${chats}.map((chat) => chat.id)`), ["c1"])
    const kept = [...readdirSync(app.userData), ...readdirSync(join(app.userData, "appstate/chats"))]
    for (const name of ["layout", "secrets", "c2", "holiday"]) {
      assert.isTrue(
        kept.some((file) => file.startsWith(`${name}.json.corrupt-`)),
        name,
      )
    }
  })
})

test("a save that the disk refuses is told, and made up for", () =>
  withApp({}, async (app) => {
    await app.signUp()
    const id = await app.page<string>(`${store}.createChat()`)
    const file = join(app.userData, "appstate/chats", `${id}.json`)
    mkdirSync(join(file, "in the way"), { recursive: true })
    await app.waitFor("Your latest changes could not be saved.")
    const mayLeave = `window.dispatchEvent(new Event("beforeunload", { cancelable: true }))`
    assert.isFalse(await app.page(mayLeave), "a quit asks first")
    rmSync(file, { recursive: true })
    await app.page(`${store}.renameChat("${id}", "Saved after all")`)
    await app.restart()
    await app.waitFor("Saved after all")
  }))

test("Ctrl+C in the terminal saves the last change, also while the page has work to do", () =>
  withApp({}, async (app) => {
    const work = "() => { for (const end = Date.now() + 1500; Date.now() < end; ); }"
    await app.page(`{
      addEventListener("pagehide", ${work}, { capture: true })
      ${store}.createChat(undefined, { title: "Just now" })
      setTimeout(${work})
    }`)
    await app.interrupt()
    assert.include(readFileSync(join(app.userData, "appstate.json"), "utf8"), "Just now")
    await app.start()
  }))

const twoWindowsScript: readonly ScriptTurn[] = [
  { when: { user: "story" }, repeat: true, steps: [{ text: "Once upon a time" }, { waitMs: 100_000 }] },
  { repeat: true, steps: [{ text: "Noted." }] },
]

test("two windows on one folder keep what both write, also in one chat", () =>
  withApp({ script: twoWindowsScript }, async (first) => {
    await first.signUp()
    await first.openChat()
    const id = await first.page<string>(`${store}.activeChatId`)
    const second = await first.startSecond()
    await second.page(`${store}.renameChat(${store}.createChat(), "From the second")`)
    await first.waitFor("From the second")
    // On a fast computer it starts before the new chat has been saved.
    await second.waitUntil(`${store}.chats["${id}"] !== undefined`)
    await first.page(`${store}.setChatDraft("${id}", "And beans, which")`)
    for (const [app, text] of [
      [first, "Raincoat"],
      [second, "Fishing rod"],
    ] as const) {
      await app.page(`${store}.sendMessage("${text}", "${id}")`)
    }
    await first.waitUntil(`${store}.chats["${id}"].messages.length === 4 && ${settled}`)
    await second.page(`${store}.sendMessage("Tell a long story", "${id}")`)
    await first.waitFor("Once upon a time")
    await second.kill()
    await first.waitFor("Interrupted")
    await first.restart()
    const said = `${store}.chats["${id}"].messages.map(({ segments }) => segments[0].text)`
    assert.sameMembers(await first.page<string[]>(said), [
      ...["Raincoat", "Noted.", "Fishing rod", "Noted."],
      ...["Tell a long story", "Once upon a time"],
    ])
    assert.equal(await first.page(`${store}.drafts["${id}"]`), "And beans, which")
  }))

const asksTwice: readonly ScriptTurn[] = [
  { when: { user: "Tidy" }, steps: [{ call: "run_shell", args: { command: "rm -r old" } }] },
  { when: { tool: "declined" }, steps: [{ call: "run_shell", args: { command: "rm -r older" } }] },
]

test("a window that is opened while another one asks says so, until that one has ended", () =>
  withApp({ script: asksTwice }, async (first) => {
    await first.signUp()
    await first.openChat()
    await first.page(`${store}.sendMessage("Tidy up", ${store}.activeChatId)`)
    await first.waitFor("Allow")
    // By then it is on the disk.
    await first.page(`new Promise((done) => setTimeout(done, 1500))`)
    const second = await first.startSecond()
    await second.waitFor("Waiting for your answer in another window.")
    await first.click("Deny")
    await second.waitFor("rm -r older")
    await second.waitFor("Waiting for your answer in another window.")
    await first.kill()
    await second.waitFor("Interrupted")
    await second.quit()
    await first.start()
    await first.waitFor("Interrupted")
  }))

test("a taken control port leaves the application running", async () => {
  const other = createServer().listen(0, "127.0.0.1")
  await new Promise((resolve) => other.once("listening", resolve))
  const { port } = other.address() as AddressInfo
  try {
    await withApp({ args: [`--pmr-harness=${port}`] }, async (app) => {
      assert.include(app.output, "[harness] server error:")
      assert.isFalse(existsSync(join(app.userData, "harness.json")))
    })
  } finally {
    other.close()
  }
})
