import { afterEach, assert, test, vi } from "vitest"
import type { CloudRunProgress } from "../../../common/records/automation.ts"
import { demoCloudCall } from "./demoCloudCall.ts"

afterEach(() => void vi.useRealTimers())

test("a run takes six seconds a step, and the time that it is held does not count", () => {
  vi.useFakeTimers()
  const { id } = demoCloudCall("runRoutine", ["routine_demo_digest"]) as CloudRunProgress
  const after = (seconds: number) => {
    vi.advanceTimersByTime(seconds * 1000)
    const { status, step_index } = demoCloudCall("runProgress", [id]) as CloudRunProgress
    return `${status} ${step_index}`
  }
  assert.equal(after(5), "running 0")
  assert.equal(after(600), "waiting 0")
  demoCloudCall("decideRun", [id, true])
  assert.equal(after(5), "running 1")
  demoCloudCall("controlRun", [id, "pause"])
  assert.equal(after(600), "running 1")
  demoCloudCall("controlRun", [id, "resume"])
  assert.equal(after(1), "succeeded 1")

  const { id: rejected } = demoCloudCall("runRoutine", ["routine_demo_digest"]) as CloudRunProgress
  vi.advanceTimersByTime(600_000)
  const { status } = demoCloudCall("decideRun", [rejected, false]) as CloudRunProgress
  assert.equal(status, "canceled")

  demoCloudCall("clearRoutineRuns", ["routine_demo_digest"])
  assert.throws(() => after(0), "Run not found.")
  assert.throws(() => demoCloudCall("constructor", []), 'demo cloud: unhandled method "constructor"')
})
