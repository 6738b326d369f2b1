import { assert, test } from "vitest"
import { methods } from "../../../common/serverApi/index.ts"
import { register } from "../../../host/api/index.ts"
import { createFakeHost } from "../../fakeHost.ts"
import { openServer, password } from "./people.ts"

test("the page signs in, and the sign-in outlives a restart without the page seeing a token", async () => {
  const server = await openServer()
  process.env.PMR_API_BASE = server.base
  using fake = createFakeHost()
  register(fake.host)
  const api = (method: string, ...args: unknown[]) => fake.request("api", method, args)
  assert.deepEqual(await api("me"), { ok: false, error: "Not signed in", status: 401 })
  const answer = await api("signup", "ada@example.com", password, true)
  assert.deepNestedInclude(answer as object, { ok: true, "data.email": "ada@example.com" })
  assert.notMatch(JSON.stringify(answer), /token/)
  assert.deepEqual(await api("trackEvents", []), { ok: true, data: null })

  register(fake.host)
  assert.isTrue(await fake.request("isSignedIn"))
  assert.deepNestedInclude((await api("me")) as object, { "data.email": "ada@example.com" })
  delete process.env.PMR_API_BASE
})

test("the page calls only what is meant for it", async () => {
  process.env.PMR_API_BASE = "http://127.0.0.1:9"
  using fake = createFakeHost()
  register(fake.host)
  for (const method of ["connectorExecute", "memorySync", "vrelGetModel", "getAccessToken", "constructor"]) {
    const error = await fake.request("api", method, []).catch((error: Error) => error.message)
    assert.equal(error, `Unknown API method: ${method}`)
  }
  delete process.env.PMR_API_BASE
})

const requests: readonly (readonly [name: keyof typeof methods, args: readonly unknown[], expected: object])[] = [
  ["runRoutine", ["a b"], { method: "POST", path: "/v1/automations/a%20b/run", body: undefined }],
  ["runRoutine", ["a", ""], { body: { input: "" } }],
  ["controlRun", ["r", "pause"], { path: "/v1/automations/runs/r/control?action=pause", body: undefined }],
  ["memoryDeleteNote", ["v", "a/b", 0], { path: "/v1/memory/vaults/v/notes/a%2Fb?base_revision=0" }],
  ["memoryDeleteNote", ["v", "n"], { path: "/v1/memory/vaults/v/notes/n" }],
  ["connectorTools", [["a", "b"]], { path: "/v1/connectors/tools?ids=a%2Cb" }],
  ["connectorTools", [[]], { path: "/v1/connectors/tools" }],
  ["brainSearch", [], { path: "/v1/brain/search?q=" }],
  ["brainSearch", ["x", "org", 3, true], { path: "/v1/brain/search?q=x&org_id=org&limit=3&consulted=true" }],
  ["vrelJobs", [null, "vrel-2", null, 5], { path: "/v1/vrel/jobs?family=vrel-2&limit=5" }],
  ["vrelJobs", [], { path: "/v1/vrel/jobs" }],
  [
    "transcribeAudio",
    [{ audio: "A", orgId: "o" }],
    { body: { audio: "A", format: "webm", language: null }, headers: { "X-Org-Id": "o" }, timeoutMs: 120_000 },
  ],
]

test.each(requests)("%s %j", (name, args, expected) => {
  const describe = methods[name] as (...args: readonly unknown[]) => object
  assert.deepInclude(describe(...args), expected)
})

test("a record called .. leads to nothing else of its document, such as the schedule", () => {
  assert.throws(() => methods.appDeleteRecord("app", "..", "handler"), "nothing called")
})
