import { statfs } from "node:fs/promises"
import { afterEach, assert, beforeEach, expect, test, vi } from "vitest"
import { mustAnswer, whileAnswering } from "./answering.ts"

let isAway = false
vi.mock("node:fs/promises", async (original) => ({
  ...(await original<typeof import("node:fs/promises")>()),
  statfs: vi.fn((path: string) => (isAway && path.startsWith("/share") ? new Promise(() => {}) : Promise.resolve())),
}))

beforeEach(() => void vi.useFakeTimers())
afterEach(() => void vi.useRealTimers())

test("only what goes into a drive that does not answer ends with a sentence, and holds one thread", async () => {
  const refusal = "/share does not answer"
  const reading = whileAnswering(["/share/a/1.txt"], () => new Promise(() => {}))
  const ended = expect(reading).rejects.toThrow(refusal)
  await vi.advanceTimersByTimeAsync(4_000)
  isAway = true
  await vi.advanceTimersByTimeAsync(21_000)
  await ended

  vi.mocked(statfs).mockClear()
  const refused = expect(mustAnswer("/share/b/2.txt")).rejects.toThrow(refusal)
  await vi.advanceTimersByTimeAsync(10)
  await refused
  assert.notInclude(vi.mocked(statfs).mock.calls.flat(), "/share")
  assert.equal(await whileAnswering(["/home/x"], async () => "read"), "read")
})
