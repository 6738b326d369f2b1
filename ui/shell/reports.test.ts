import { afterEach, assert, test, vi } from "vitest"
import type { BugReport } from "../../common/records/reports.ts"
import { submitBugReport } from "./reports.ts"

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
