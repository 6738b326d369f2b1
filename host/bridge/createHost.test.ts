import { assert, test } from "vitest"
import { createFakeHost } from "../../test/fakeHost.ts"

test("a request is answered, and fails with its own message", async () => {
  using fake = createFakeHost()
  fake.host.handle("library.read", (id) => {
    if (id === "gone") throw new Error("No such document.")
    return `text of ${id}`
  })
  assert.equal(await fake.request("library.read", "a"), "text of a")
  const failure = await fake.request("library.read", "gone").catch((error: Error) => error.message)
  assert.equal(failure, "No such document.")
})

const endings = [
  ["its own ending event is the last", "done", ["text", "done"]],
  ["a failure becomes the ending event", "throw", ["text", "error"]],
  ["silence becomes an error", "nothing", ["text", "error"]],
] as const

for (const [name, ending, expected] of endings) {
  test(`a stream: ${name}`, async () => {
    using fake = createFakeHost()
    fake.host.stream("setup.stream", async (payload, { send }) => {
      send({ type: "text", text: payload.engine } as never)
      if (ending === "throw") throw new Error("It broke.")
      if (ending === "done") for (const type of ["done", "text", "error"]) send({ type } as never)
    })
    const events = await fake.stream("setup.stream", { engine: "claude", action: "install" }).events
    assert.deepEqual(
      events.map((event) => event.type),
      expected as never,
    )
    if (ending === "throw") assert.deepInclude(events.at(-1), { error: "It broke." })
  })
}

test("a run is stopped by its own cancel, and by the loss of its page", async () => {
  using fake = createFakeHost()
  const stopped: unknown[] = []
  fake.host.stream("aiStream", async ({ payload }, { signal }) => {
    await new Promise((resolve) => signal.addEventListener("abort", resolve))
    stopped.push(payload)
  })
  const first = fake.stream("aiStream", { payload: "first" })
  fake.stream("aiStream", { payload: "second" })
  fake.stream("aiStream", { payload: "third" })
  first.cancel()
  await first.events
  assert.deepEqual(stopped, ["first"])
  fake.losePage()
  await new Promise(setImmediate)
  assert.deepEqual(stopped, ["first", "second", "third"])
})
