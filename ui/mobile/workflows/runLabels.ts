import type { CloudRunStatus } from "../../../common/records/automation.ts"

const labels: Readonly<Record<CloudRunStatus, readonly [label: string, tone: string]>> = {
  queued: ["Queued", "text-ink-2"],
  running: ["Running", "text-accent-ink"],
  waiting: ["Waiting for approval", "text-warn"],
  succeeded: ["Done", "text-ok"],
  failed: ["Failed", "text-bad"],
  canceled: ["Stopped", "text-ink-3"],
}

export const runStatusLabel = (status: CloudRunStatus): string => labels[status]?.[0] ?? status
export const runStatusTone = (status: CloudRunStatus): string => labels[status]?.[1] ?? "text-ink-2"
