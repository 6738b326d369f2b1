import type { BugReportAnswer } from "../../common/bridge/diagnostics.ts"
import type { BugReport } from "../../common/records/reports.ts"
import { getBridge } from "../bridge.ts"

let isStarted = false

const isEnabled = () => getBridge()?.sentryEnabled === true
const loadClient = () => import("./crashClient.ts")

/** Reporting that cannot start stays off without a word. */
export async function initCrashReports(): Promise<void> {
  if (isStarted) return
  isStarted = true
  await quietly(async () => (await loadClient()).start())
}

/** Reports carry the account's id alone, never a name or an address. */
export async function setCrashReportUser(accountId: string | undefined): Promise<void> {
  await quietly(async () => (await loadClient()).setUser(accountId))
}

export async function captureCrash(error: unknown): Promise<void> {
  await quietly(async () => (await loadClient()).capture(error))
}

/** Otherwise a report is written into a file on this computer. */
export const canSendReports = isEnabled

export async function submitBugReport(report: BugReport): Promise<BugReportAnswer> {
  try {
    const answer = await getBridge()?.reportBug?.(report)
    return answer ?? { ok: false, error: "Bug reporting is only available in the desktop app." }
  } catch (error) {
    return { ok: false, error: error instanceof Error && error.message ? error.message : String(error) }
  }
}

async function quietly(report: () => Promise<void>): Promise<void> {
  if (!isEnabled()) return
  // A failing report must not become the next thing to report.
  await report().catch(() => {})
}
