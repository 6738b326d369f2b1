import { mkdtempSync, rmSync, writeFileSync } from "node:fs"
import { tmpdir } from "node:os"
import { join } from "node:path"
import { assert, test } from "vitest"
import type { ToolResult } from "../common/records/tools.ts"
import { startApp, store } from "./app.ts"

const JUDGE = `process.stdin.on("data", (line) => console.log(JSON.stringify({ good: JSON.parse(line).text === "Plain.", score: 1 })))`

test("a text is rewritten until it is good, and the web is searched by a model that can", async () => {
  const judge = mkdtempSync(join(tmpdir(), "pelmora-judge-"))
  writeFileSync(join(judge, "worker.py"), JUDGE)
  const app = await startApp({
    env: { PMR_HUMANIZER_PYTHON: process.execPath, PMR_HUMANIZER_DIR: judge },
    script: [
      { when: { user: "Stiffer." }, steps: [{ text: "Plain." }] },
      { when: { user: "Stiffest." }, steps: [{ text: "Stiffer." }] },
      { when: { model: ":online", user: "tide" }, steps: [{ text: "At noon (https://example.org)." }] },
      { when: { tool: "At noon (https://example.org)." }, steps: [{ text: "The tide comes at noon." }] },
      { steps: [{ call: "web_search", args: { query: "next tide" } }] },
    ],
  })
  try {
    await app.signUp()
    const { result } = await app.bridge<ToolResult>("invokeTool", "rewrite_text", { text: "Stiffest." }, app.work)
    assert.deepEqual(JSON.parse(result ?? ""), { ok: true, text: "Plain.", rounds: 2 })

    await app.openChat()
    await app.page(`${store}.sendMessage("When can we sail?", ${store}.activeChatId)`)
    await app.waitFor("The tide comes at noon.")
  } finally {
    await app.close()
    rmSync(judge, { recursive: true })
  }
})
