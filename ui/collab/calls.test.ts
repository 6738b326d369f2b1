import { afterEach, assert, test, vi } from "vitest"
import { listCollabPeople, listDocVersions } from "./calls.ts"

afterEach(() => vi.unstubAllGlobals())

const refuse = (error: string) => vi.stubGlobal("pmr", { api: async () => ({ ok: false, error }) })

test("a server without a history is no failure, an unreachable one is", async () => {
  for (const sentence of ["Document Not Found", "Something went wrong (error 404). Please try again."]) {
    refuse(sentence)
    assert.isNull(await listDocVersions("d"))
  }
  refuse("Could not reach the server.")
  assert.equal(await listDocVersions("d").catch((error: Error) => error.message), "Could not reach the server.")
})

test("a search for blanks asks for everybody", async () => {
  const api = vi.fn(async () => ({ ok: true, data: { people: [] } }))
  vi.stubGlobal("pmr", { api })
  await listCollabPeople("  ")
  assert.deepEqual(api.mock.calls as unknown, [["collabPeople", ""]])
})
