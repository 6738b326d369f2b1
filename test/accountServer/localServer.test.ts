import { once } from "node:events"
import { mkdtempSync, rmSync } from "node:fs"
import { type AddressInfo, createServer } from "node:net"
import { tmpdir } from "node:os"
import { join } from "node:path"
import { build } from "vite"
import { afterAll, assert, beforeAll, expect, onTestFinished, test, vi } from "vitest"
import { createLocalServer, type LocalServer } from "../../host/api/localServer.ts"

let folder: string
beforeAll(async () => {
  folder = mkdtempSync(join(tmpdir(), "pelmora-local-server-"))
  await build({
    logLevel: "error",
    configFile: false,
    build: { ssr: "server/main.ts", target: "node20", outDir: "dist/server-test", emptyOutDir: true },
  })
})
afterAll(() => rmSync(folder, { recursive: true, force: true }))

async function freePort(): Promise<number> {
  const listener = createServer().listen(0, "127.0.0.1")
  await once(listener, "listening")
  const { port } = listener.address() as AddressInfo
  listener.close()
  return port
}

function openApplication(data: string, port: number, version = "1"): LocalServer {
  const server = createLocalServer()
  server.start({
    folder: join(folder, data),
    program: "dist/server-test/main.js",
    executable: process.execPath,
    version,
    port,
  })
  onTestFinished(() => server.leave())
  return server
}

const capabilities = async ({ base }: LocalServer) => (await fetch(`${base}/v1/capabilities`)).json()

test("applications share one server, which ends after the last of them", async () => {
  const port = await freePort()
  const [first, second] = [openApplication("shared", port), openApplication("shared", port)]
  await Promise.all([first.ready, second.ready])
  assert.equal(first.base, `http://127.0.0.1:${port}`)
  assert.equal(second.base, first.base)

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
  const port = await freePort()
  const older = openApplication("updated", port, "1")
  await older.ready
  const newer = openApplication("updated", port, "2")
  await newer.ready
  const greeting = async ({ base }: LocalServer) => (await fetch(`${base}/local/hello?nonce=x`)).json()
  await older.ready
  assert.deepInclude(await greeting(older), { version: "2" })
  assert.deepInclude(await greeting(newer), { version: "2" })
  assert.equal(newer.base, `http://127.0.0.1:${port}`)
})
