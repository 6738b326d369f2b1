import { chmodSync, mkdtempSync, rmSync, writeFileSync } from "node:fs"
import { tmpdir } from "node:os"
import { join } from "node:path"
import { afterEach, assert, beforeEach, test } from "vitest"
import { discoverCodexModels, getCliModels } from "./cliModels.ts"

let folder: string

beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), "pelmora-cli-"))
})
afterEach(() => {
  rmSync(folder, { recursive: true, force: true })
})

function installCodex(script: string): void {
  writeFileSync(join(folder, "codex"), `#!/bin/sh\n${script}\n`)
  chmodSync(join(folder, "codex"), 0o755)
}

const tool = () => ({ program: join(folder, "codex"), env: process.env })
const files = () => ({ user: join(folder, "cli-models.json"), cache: join(folder, "cli-models.cache.json") })

test("the tool's own list is ordered, remembered, and gives way to the user's", async () => {
  const model = (slug: string, more: object) => ({ slug, visibility: "list", ...more })
  const models = [model("c", {}), model("b", { priority: 3 }), model("a", { priority: 1 }), { slug: "hidden" }]
  writeFileSync(join(folder, "models.json"), `\uFEFF${JSON.stringify({ models })}`)
  installCodex(`cat ${join(folder, "models.json")}`)
  const ids = async () => (await getCliModels(files(), tool())).codex?.map(({ id }) => id)
  assert.deepEqual(await ids(), ["a", "b", "c"])
  installCodex("exit 1")
  assert.deepEqual(await ids(), ["a", "b", "c"])
  const own = { id: " mine ", name: "Mine", hint: "h".repeat(50), efforts: Array(10).fill("low") }
  writeFileSync(files().user, JSON.stringify({ codex: [...Array(30).fill(own), { id: "x", name: " " }] }))
  const { codex = [] } = await getCliModels(files(), tool())
  assert.lengthOf(codex, 24)
  assert.deepInclude(codex[0], { id: "mine", hint: "h".repeat(40), efforts: Array(8).fill("low") })
})

test("a tool that hangs is ended", async () => {
  installCodex("exec sleep 60")
  assert.isNull(await discoverCodexModels(tool(), 200))
})
