import { afterEach, assert, beforeEach, test, vi } from "vitest"
import type { ApiResult } from "../../common/records/account.ts"
import { callServer, hasServerApi, type ServerCallError } from "./callServer.ts"
import { startEventTracking, stopEventTracking, trackEvent } from "./usageEvents.ts"

let uploads: { kind: string; label?: string }[][]
let answer: () => Promise<ApiResult> | undefined

beforeEach(() => {
  vi.useFakeTimers()
  uploads = []
  answer = async () => ({ ok: true, data: null })
  vi.stubGlobal("pmr", {
    api: (_method: string, events: (typeof uploads)[number]) => {
      uploads.push(events)
      return answer()
    },
  })
})
afterEach(() => {
  stopEventTracking()
  vi.useRealTimers()
  vi.unstubAllGlobals()
})

const failures = [
  [
    "the host's sentence",
    { ok: false, error: "Not signed in", status: 401 },
    { message: "Not signed in", status: 401 },
  ],
  ["no sentence", { ok: false, error: "" }, { message: "Request failed.", status: undefined }],
  ["no answer", undefined, { message: "Not running in the desktop app.", status: undefined }],
] as const

test.each(failures)("a call fails with %s", async (_name, result, expected) => {
  answer = async () => result as ApiResult
  const { message, status } = await callServer("me").then(
    () => assert.fail(),
    (error: ServerCallError) => error,
  )
  assert.deepEqual({ message, status }, expected)
})

test("without the application there is no server", async () => {
  vi.stubGlobal("pmr", undefined)
  assert.isFalse(hasServerApi())
  const error = await callServer("me").catch((error: Error) => error.message)
  assert.equal(error, "Not running in the desktop app.")
})

test("events go out in batches, one upload at a time", async () => {
  trackEvent("chat_start")
  startEventTracking()
  for (let i = 0; i < 10; i++) trackEvent("chat_message", i === 0 ? "My App!" : undefined)
  assert.lengthOf(uploads, 0)
  await vi.advanceTimersByTimeAsync(8_000)
  assert.deepEqual(uploads[0]?.slice(0, 2), [{ kind: "app_open" }, { kind: "chat_message", label: "myapp" }])
  assert.lengthOf(uploads[0]!, 11)

  let finish = () => {}
  answer = () =>
    new Promise((resolve) => {
      finish = () => resolve({ ok: false, error: "offline" })
    })
  // The oldest of those that wait give way.
  for (let i = 0; i < 90; i++) trackEvent("chat_message")
  await vi.advanceTimersByTimeAsync(20_000)
  assert.lengthOf(uploads, 2)
  finish()
  answer = async () => ({ ok: true, data: null })
  await vi.advanceTimersByTimeAsync(60_000)
  assert.deepEqual(
    uploads.slice(1).map((batch) => batch.length),
    [12, 12, 12, 12, 12, 12],
  )
})

test("opening the application counts once an hour, and again after a new sign-in", async () => {
  startEventTracking()
  startEventTracking()
  await vi.advanceTimersByTimeAsync(8_000)
  stopEventTracking()
  startEventTracking()
  await vi.advanceTimersByTimeAsync(8_000)
  assert.deepEqual(uploads, [[{ kind: "app_open" }], [{ kind: "app_open" }]])
})
