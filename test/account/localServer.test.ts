import { createHmac } from "node:crypto"
import { once } from "node:events"
import { createServer as createHttpServer } from "node:http"
import { type AddressInfo, connect, createServer } from "node:net"
import { assert, expect, onTestFinished, test, vi } from "vitest"
import { provenText } from "../../common/records/localServer.ts"
import { createLocalServer, type LocalServer } from "../../host/api/localServer.ts"
import { newFolder, openServer } from "../parts/accountServer/people.ts"

async function freePort(): Promise<number> {
  const listener = createServer().listen(0, "127.0.0.1")
  await once(listener, "listening")
  const { port } = listener.address() as AddressInfo
  listener.close()
  return port
}

function openApplication(folder: string, port: number, version = "1"): LocalServer {
  const server = createLocalServer()
  server.start({
    folder,
    program: "dist/server/main.js",
    executable: process.execPath,
    version,
    port,
  })
  onTestFinished(() => server.leave())
  return server
}

const capabilities = async ({ base }: LocalServer) => (await fetch(`${base}/v1/capabilities`)).json()

test("applications share one server, which ends after the last of them", async () => {
  const [folder, port] = [newFolder(), await freePort()]
  const [first, second] = [openApplication(folder, port), openApplication(folder, port)]
  await Promise.all([first.ready, second.ready])
  assert.equal(first.base, `http://127.0.0.1:${port}`)
  assert.equal(second.base, first.base)

  assert.include(await capabilities(second), { sso: false, models: false })
  first.tell({ modelKeys: [{ base: "http://127.0.0.1:9", headers: {} }] })
  await first.ready
  assert.include(await capabilities(second), { sso: false, models: true })

  first.leave()
  await vi.waitFor(async () => assert.include(await capabilities(second), { sso: false, models: false }))
  second.leave()
  await expect.poll(() => fetch(second.base).catch(() => "gone"), { timeout: 9_000, interval: 200 }).toBe("gone")
})

test("a request that waits for the server goes on although the key has changed meanwhile", async () => {
  const server = openApplication(newFolder(), await freePort())
  const waiting = server.ready
  server.tell({ modelKeys: [{ base: "http://127.0.0.1:9", headers: {} }] })
  await waiting
  assert.include(await capabilities(server), { models: true })
})

test("a newer application replaces the server, and the older one goes on with it", async () => {
  const [folder, port] = [newFolder(), await freePort()]
  const older = openApplication(folder, port, "1")
  await older.ready
  const newer = openApplication(folder, port, "2")
  await newer.ready
  const greeting = async ({ base }: LocalServer) => (await fetch(`${base}/local/hello?nonce=x`)).json()
  await older.ready
  assert.deepInclude(await greeting(older), { version: "2" })
  assert.deepInclude(await greeting(newer), { version: "2" })
  assert.equal(newer.base, `http://127.0.0.1:${port}`)
})

test("a port that another program's connection goes out from is passed over", async () => {
  const elsewhere = createServer().listen(0, "127.0.0.1")
  onTestFinished(() => void elsewhere.close())
  await once(elsewhere, "listening")
  const connection = connect((elsewhere.address() as AddressInfo).port, "127.0.0.1")
  onTestFinished(() => void connection.destroy())
  await once(connection, "connect")

  const server = openApplication(newFolder(), connection.localPort!)
  await server.ready
  assert.isNull(server.failure)
  assert.include(await capabilities(server), { sso: false })
})

type Stranger = (asked: { folder: string; port: number; url: string }) => Promise<unknown>

const strangers: readonly (readonly [string, Stranger])[] = [
  ["a wrong proof", async () => ({ version: "1", proof: "wrong" })],
  [
    "a proof under the empty key",
    async ({ port, url }) => {
      const proof = createHmac("sha256", "").update(provenText(port, url.split("=")[1]!))
      return { version: "1", proof: proof.digest("base64url") }
    },
  ],
  [
    "a proof that it has fetched from the real server",
    async ({ folder, url }) => (await fetch((await openServer({ folder, version: "1" })).base + url)).json(),
  ],
]

for (const [name, answer] of strangers) {
  test(`a stranger on the server's port is told nothing after ${name}`, async () => {
    const [folder, port] = [newFolder(), await freePort()]
    const heard: string[] = []
    const stranger = createHttpServer(async ({ url = "" }, response) => {
      heard.push(url.split("?")[0]!)
      response.end(JSON.stringify(await answer({ folder, port, url })))
    }).listen(port, "127.0.0.1")
    onTestFinished(() => void stranger.close())
    await once(stranger, "listening")

    const server = openApplication(folder, port)
    await server.ready
    assert.notEqual(server.base, `http://127.0.0.1:${port}`)
    assert.include(await capabilities(server), { sso: false })
    assert.deepEqual(heard, ["/local/hello"])
  })
}
