import { mkdtempSync, readFileSync, rmSync } from "node:fs"
import { tmpdir } from "node:os"
import { join } from "node:path"
import { build } from "vite"
import { afterAll, assert, beforeAll, expect, onTestFinished, test, vi } from "vitest"
import type { LocalServerFile } from "../../common/records/localServer.ts"
import { createLocalServer, type LocalServer } from "../../host/api/localServer.ts"

let folder: string
beforeAll(async () => {
  folder = mkdtempSync(join(tmpdir(), "pelmora-local-server-"))
  await build({
    logLevel: "error",
    configFile: false,
    build: { ssr: "server/dbgmain.ts", target: "node20", outDir: "dist/server-test", emptyOutDir: true },
  })
})
afterAll(() => rmSync(folder, { recursive: true, force: true }))

function openApplication(data: string, version = "1"): LocalServer {
  const server = createLocalServer()
  server.start({
    folder: join(folder, data),
    program: "dist/server-test/dbgmain.js",
    executable: process.execPath,
    version,
    port: 0,
  })
  onTestFinished(() => server.leave())
  return server
}

const capabilities = async ({ base }: LocalServer) => (await fetch(`${base}/v1/capabilities`)).json()

test("applications share one server, which ends after the last of them", async () => {
  const [first, second] = [openApplication("shared"), openApplication("shared")]
  await Promise.all([first.ready, second.ready])
  await first.ready
  assert.equal(first.base, second.base)

  assert.deepEqual(await capabilities(second), { sso: false, models: false })
  first.setModelKey({ base: "http://127.0.0.1:9", headers: {} })
  await first.ready
  assert.deepEqual(await capabilities(second), { sso: false, models: true })

  first.leave()
  await vi.waitFor(async () => assert.deepEqual(await capabilities(second), { sso: false, models: false }))
  second.leave()
  await expect.poll(() => fetch(second.base).catch(() => "gone"), { timeout: 9_000, interval: 200 }).toBe("gone")
})

test("a newer application replaces the server, and the older one goes on with it", async () => {
  const older = openApplication("updated", "1")
  await older.ready
  const newer = openApplication("updated", "2")
  await newer.ready
  const greeting = async ({ base }: LocalServer) => (await fetch(`${base}/local/hello?nonce=x`)).json()
  await older.ready
  assert.deepInclude(await greeting(older), { version: "2" })
  assert.deepInclude(await greeting(newer), { version: "2" })
  const stored = JSON.parse(readFileSync(join(folder, "updated/server.json"), "utf8")) as LocalServerFile
  assert.equal(newer.base, `http://127.0.0.1:${stored.port}`)
})
