import { existsSync, readdirSync, readFileSync } from "node:fs"
import { dirname, join } from "node:path"
import { assert, test } from "vitest"
import type { SavedKeyGroupListing } from "../../common/records/credentials.ts"
import type { EngineEvent } from "../../common/records/models.ts"
import { startApp } from "../app.ts"

const KEY = "sk-Planted-in-the-application-0123456789"
const ACCOUNT = '{"type":"service_account",\n"id":"0f1e2d3c4b5a69788796a5b4c3d2e1f0"}'

test("a key serves commands after a restart and is nowhere to be read; answers stream into the page", async () => {
  const app = await startApp({
    files: { "account.json": ACCOUNT },
    script: [{ steps: [{ thinking: "Hm." }, { text: "Good morning." }] }],
  })
  try {
    await app.bridge("setRemember", true)
    await app.bridge("api", "signup", "ada@example.org", "correct horse 1")
    const folder = dirname(dirname(app.userData))
    const imported = await app.bridge("envKeys.import", {
      group: "Example",
      text: `SERVICE_KEY=${KEY}\nACCOUNT='${ACCOUNT}'`,
    })
    assert.deepInclude(imported, { ok: true, saved: ["SERVICE_KEY", "ACCOUNT"] })
    await app.restart()
    const { groups } = await app.bridge<{ groups: SavedKeyGroupListing[] }>("envKeys.list")
    assert.deepInclude(groups[0]?.vars[1], { name: "SERVICE_KEY", tail: "6789" })
    const calls = [
      ["read_file", { path: "account.json" }],
      ["grep", { pattern: "id" }],
      ["run_shell", { command: 'echo "$ACCOUNT"', background: true }],
    ] as const
    for (const [name, args] of calls) {
      const answer = JSON.stringify(await app.bridge("invokeTool", name, args, app.work))
      assert.match(answer, /\{\{env:ACCOUNT( line \d)?\}\}/)
      assert.notInclude(answer, "0f1e2d3c4b5a69788796a5b4c3d2e1f0")
    }
    const shell = await app.bridge("invokeTool", "run_shell", { command: "echo $SERVICE_KEY" }, app.work)
    assert.include(JSON.stringify(shell), "{{env:SERVICE_KEY}}")

    const events = await app.page<EngineEvent[]>(`new Promise((resolve) => {
      const events = []
      const messages = [{ role: "user", content: "Hello" }]
      const tools = [{ type: "function", function: { name: "t", description: "", parameters: {} } }]
      pmr.aiStream({ model: "m", messages, tools }, (event) => {
        events.push(event)
        if (event.type === "done" || event.type === "error") resolve(events)
      })
    })`)
    assert.deepInclude(events.at(-1), { type: "done", content: "Good morning.", finishReason: "stop" })
    await app.quit()

    assert.notInclude(app.output, KEY)
    const files = readdirSync(folder, { recursive: true, withFileTypes: true }).filter((entry) => entry.isFile())
    assert.isAbove(files.length, 5)
    for (const { parentPath, name } of files) {
      const path = join(parentPath, name)
      // The account server may be clearing its own away just now.
      if (existsSync(path)) assert.isFalse(readFileSync(path).includes(KEY), path)
    }
  } finally {
    await app.close()
  }
})
