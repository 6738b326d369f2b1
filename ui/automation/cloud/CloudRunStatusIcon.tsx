import { CircleCheck, CircleX, Clock, Hand, Square } from "lucide-react"
import type { CloudRunStatus } from "../../../common/records/automation.ts"
import { Spinner } from "../../kit/index.ts"

export function CloudRunStatusIcon({ status }: { status: CloudRunStatus }) {
  switch (status) {
    case "succeeded":
      return <CircleCheck className="i text-ok" />
    case "failed":
      return <CircleX className="i text-bad" />
    case "canceled":
      return <Square className="i text-ink-3" />
    case "waiting":
      return <Hand className="i text-warn" />
    case "queued":
      return <Clock className="i text-ink-3" />
    default:
      return <Spinner />
  }
}
