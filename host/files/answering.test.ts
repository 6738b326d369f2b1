import { statfs } from "node:fs/promises"
import { afterEach, assert, beforeEach, expect, test, vi } from "vitest"
import { mustAnswer, whileAnswering } from "./answering.ts"

let away = "none"
vi.mock("node:fs/promises", async (original) => ({
  ...(await original<typeof import("node:fs/promises")>()),
  statfs: vi.fn((path: string) => (path.startsWith(away) ? new Promise(() => {}) : Promise.resolve())),
  stat: async (path: string) => ({ dev: path.startsWith("/slow") ? 2 : 1 }),
}))

beforeEach(() => void vi.useFakeTimers())
afterEach(() => {
  away = "none"
  vi.useRealTimers()
})

test("only what goes into a drive that does not answer ends with a sentence, and holds one thread", async () => {
  const refusal = "/share does not answer"
  const reading = whileAnswering(["/share/a/1.txt"], () => new Promise(() => {}))
  const ended = expect(reading).rejects.toThrow(refusal)
  await vi.advanceTimersByTimeAsync(4_000)
  away = "/share"
  await vi.advanceTimersByTimeAsync(21_000)
  await ended

  vi.mocked(statfs).mockClear()
  const refused = expect(mustAnswer("/share/b/2.txt")).rejects.toThrow(refusal)
  await vi.advanceTimersByTimeAsync(10)
  await refused
  assert.notInclude(vi.mocked(statfs).mock.calls.flat(), "/share")
  assert.equal(await whileAnswering(["/home/x"], async () => "read"), "read")
})

test("calls that a drive stops answering leave threads for the others", async () => {
  let begun = 0
  let comeBack = () => {}
  const isBack = new Promise<void>((resolve) => (comeBack = resolve))
  const read = () => {
    begun++
    return isBack
  }
  const reading = Array.from({ length: 45 }, (_, index) => whileAnswering([`/slow/${index}`], read))
  const ended = Promise.allSettled(reading)
  await vi.waitFor(() => assert.equal(begun, 12))
  assert.equal(await whileAnswering(["/home/x"], async () => "read"), "read")

  away = "/slow"
  await vi.advanceTimersByTimeAsync(21_000)
  assert.isTrue((await ended).every(({ status }) => status === "rejected"))
  comeBack()
  await vi.advanceTimersByTimeAsync(100)
  assert.equal(begun, 12, "nothing is done after its caller was told that it failed")
})
