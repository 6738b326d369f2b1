import { afterEach, assert, test, vi } from "vitest"
import { runScript } from "./runScript.ts"

afterEach(() => {
  vi.useRealTimers()
  vi.unstubAllGlobals()
})

// A quarter of an hour is too long to wait for a real thread.
test("a thread that hangs is ended at the time limit", async () => {
  const terminate = vi.fn()
  vi.useFakeTimers()
  vi.stubGlobal(
    "Worker",
    class {
      postMessage = () => {}
      terminate = terminate
    },
  )
  const outcome = runScript("", { toolNames: [], isAborted: () => false, callTool: () => new Promise(() => {}) })
  await vi.advanceTimersByTimeAsync(899_000)
  assert.isEmpty(terminate.mock.calls)
  await vi.advanceTimersByTimeAsync(5000)
  assert.include((await outcome).text, "The script was stopped: the script ran past its 900s time limit.")
  assert.lengthOf(terminate.mock.calls, 1)
})
