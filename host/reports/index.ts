/** What the application reports to its makers, and what it gets from them: crashes, bug reports and updates. */
import type { BugReport } from "../../common/records/reports.ts"
import type { Host } from "../host.ts"
import { initDiagnostics, submitReport } from "./diagnostics.ts"
import { initAutoUpdater } from "./updater.ts"

export function register(host: Host): void {
  const isEnabled = initDiagnostics(host)
  host.fact("sentryEnabled", () => isEnabled)
  host.handle("reportBug", (report) => submitReport(host, report ?? ({} as BugReport), isEnabled))
  initAutoUpdater(host)
}
