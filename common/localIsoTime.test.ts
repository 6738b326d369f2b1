import { afterEach, assert, test, vi } from "vitest"
import { localIsoTime } from "./localIsoTime.ts"

afterEach(() => vi.unstubAllEnvs())

test.for([
  ["Europe/Zurich", "2026-07-01T00:30:00+02:00"],
  ["Asia/Kolkata", "2026-07-01T04:00:00+05:30"],
  ["America/St_Johns", "2026-06-30T20:00:00-02:30"],
])("a time is told by the clocks of %s", ([zone, told]) => {
  vi.stubEnv("TZ", zone)
  assert.equal(localIsoTime(Date.parse("2026-06-30T22:30:00Z")), told)
})
