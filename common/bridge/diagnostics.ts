import type { BugReport } from "../records/reports.ts"
import { request, value } from "./kinds.ts"

export type BugReportAnswer =
  | { readonly ok: true; readonly via: "sentry" }
  | { readonly ok: true; readonly via: "file"; readonly path: string }
  | { readonly ok: false; readonly error: string }

export const diagnostics = {
  sentryEnabled: value<boolean>(),
  reportBug: request<(report: BugReport) => BugReportAnswer>(),
}
