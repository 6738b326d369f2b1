import { readFileSync, statSync } from "node:fs"
import { assert, test, vi } from "vitest"
import { createFakeHost } from "../../test/fakeHost.ts"
import type { MainWindow, Windows } from "../shell/shell.ts"
import { startHarnessServer } from "./harnessServer.ts"

test("a driver with the token looks at the page, and nobody else does", async () => {
  const window: Partial<MainWindow> = {
    destroyed: false,
    evaluate: async (code) => {
      if (code === "boom") throw new Error("boom is not defined")
      return code.length
    },
  }
  const live = window as MainWindow
  const windows: Windows = { prepare() {}, current: () => live, create: async () => live }
  using fake = createFakeHost({ windows })
  startHarnessServer(fake.host, 0)
  const file = fake.host.dataFile("harness.json")
  const { port, token } = await vi.waitFor(() => JSON.parse(readFileSync(file, "utf8")))
  if (process.platform !== "win32") assert.equal(statSync(file).mode & 0o777, 0o600)

  const cases = [
    ["GET /health", undefined, 200, { ok: true, ready: true, userData: fake.userData }],
    ["GET /health?now", undefined, 404, { ok: false, error: "unknown route" }],
    ["POST /eval", { code: "1 + 1" }, 200, { ok: true, result: 5 }],
    ["POST /eval", { code: "boom" }, 200, { ok: false, error: "boom is not defined" }],
    ["POST /eval", { code: 5 }, 400, { ok: false, error: "code required" }],
    ["POST /eval", undefined, 400, { ok: false, error: "code required" }],
    ["POST /eval", { code: "x".repeat(5 * 1024 * 1024) }, 500, { ok: false, error: "body too large" }],
    ["POST /apicall", { path: "v1/me" }, 400, { ok: false, error: "path must start with /" }],
    ["POST /apicall", { path: "/v1/me" }, 401, { ok: false, error: "not signed in" }],
  ] as const
  for (const [route, body, status, expected] of cases) {
    const [method, path] = route.split(" ")
    const ask = (key: string) =>
      fetch(`http://127.0.0.1:${port}${path}`, {
        method,
        headers: { Authorization: `Bearer ${key}` },
        // Who is refused is not listened to, and may find the connection closed while still sending.
        body: body && key === token ? JSON.stringify(body) : undefined,
      })
    const response = await ask(token)
    assert.equal(response.status, status, route)
    assert.deepInclude(await response.json(), expected, route)
    assert.equal((await ask("0".repeat(64))).status, 401)
  }
})
