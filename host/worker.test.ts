import { assert, test } from "vitest"
import { buildWorker } from "../test/buildWorker.ts"
import type { SearchTasks } from "./tools/search/searchWorker.ts"
import { WorkerThread } from "./worker.ts"

test("a call that takes too long or is stopped ends with its thread, and the next ones get another", async () => {
  using worker = await buildWorker("host/tools/search/searchWorker.ts")
  const thread = new WorkerThread<SearchTasks>(worker.file)
  const request = { start: import.meta.dirname, ignoreCase: false, glob: undefined, confinedTo: undefined }
  const find = async (pattern: string, timeoutMs = 60_000, stop?: AbortSignal) => {
    const options = { timeoutMs, message: "Too long.", stop }
    return (await thread.call("countInFile", [{ ...request, pattern }, "worker.test.ts"], options)).count
  }
  const soon = AbortSignal.timeout(2000)

  // Every further letter doubles the time that this pattern takes: aaaaaaaaaaaaaaaaaaaaaaaaaaaaaaaaaaaaaaaaaaaaaaaaaa!
  const calls = [
    find("(a+)+$", 1000),
    find("^test"),
    find("["),
    find("(a+)+$", 60_000, soon),
    find("^test", 60_000, soon),
    find("^test"),
  ]
  const results = await Promise.allSettled(calls)
  assert.deepEqual(
    results.map((result) => (result.status === "fulfilled" ? result.value : result.reason.message.slice(0, 15))),
    ["Too long.", 1, "Invalid pattern", "The user stoppe", "The user stoppe", 1],
  )
  thread.end()
})
