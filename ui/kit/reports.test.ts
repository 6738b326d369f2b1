import { afterEach, assert, test, vi } from "vitest"
import type { BugReport } from "../../common/records/reports.ts"
import { captureCrash, initCrashReports, setCrashReportUser, submitBugReport } from "./reports.ts"

/** In place of the service that takes the reports. */
const sent = vi.hoisted((): unknown[] => [])
vi.mock("./crashClient.ts", () => ({
  start: () => sent.push("start"),
  setUser: (id: string) => sent.push(id),
  capture: (error: Error) => sent.push(error.message),
}))

const report: BugReport = { description: "It blinks.", includeConversation: false }
afterEach(() => vi.unstubAllGlobals())

test("a bug report answers what became of it", async () => {
  assert.deepEqual(await submitBugReport(report), {
    ok: false,
    error: "Bug reporting is only available in the desktop app.",
  })
  vi.stubGlobal("pmr", { reportBug: async () => ({ ok: true, via: "file", path: "report.json" }) })
  assert.isTrue((await submitBugReport(report)).ok)
  vi.stubGlobal("pmr", { reportBug: () => Promise.reject(new Error("The disk is full.")) })
  assert.deepEqual(await submitBugReport(report), { ok: false, error: "The disk is full." })
})

test("crashes are reported only where the host reports its own, and reporting starts once", async () => {
  await captureCrash(new Error("unheard"))
  vi.stubGlobal("pmr", { sentryEnabled: true })
  await initCrashReports()
  await initCrashReports()
  await setCrashReportUser("u1")
  await captureCrash(new Error("heard"))
  assert.deepEqual(sent, ["start", "u1", "heard"])
})
