import type { CloudRunStatus } from "../../../common/records/automation.ts"

const RUN_STATUS_LABELS: Readonly<Record<CloudRunStatus, string>> = {
  queued: "Queued",
  running: "Running",
  waiting: "Waiting for approval",
  succeeded: "Done",
  failed: "Failed",
  canceled: "Stopped",
}

const textColors: Partial<Readonly<Record<CloudRunStatus, string>>> = {
  queued: "text-accent-ink",
  running: "text-accent-ink",
  waiting: "text-warn",
  succeeded: "text-ok",
  failed: "text-bad",
}

export const runStatusLabel = (status: CloudRunStatus): string => RUN_STATUS_LABELS[status] ?? status
export const runStatusClass = (status: CloudRunStatus): string => textColors[status] ?? "text-ink-3"
