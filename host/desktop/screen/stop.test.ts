import { assert, test, vi } from "vitest"
import { openDesktop } from "../testDesktop.ts"

test("after Stop no further step of the chat's running call begins, and others go on", async (context) => {
  const { act, ask, host, travel } = await openDesktop(context)
  const press = { type: "click", name: "Done" }
  const running = ask("act", { caller: "chat", actions: [press, { type: "wait", ms: 30_000 }, press] })
  await vi.waitFor(() => assert.include(travel.said, "done"), 20_000)
  host.send("desktop.stop", "another chat")
  host.send("desktop.stop", "chat")
  const { results, stopped } = await running
  assert.isTrue(stopped)
  assert.deepInclude(results[0], { ok: true })
  assert.deepInclude(results[2], { ok: false, skipped: true })
  assert.deepEqual(travel.said, ["down", "done", "up"])
  assert.isTrue((await act([press], { caller: "chat" }))[0]?.ok)
})
