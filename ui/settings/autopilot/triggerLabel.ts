import type { AutopilotTrigger } from "../../../common/records/autopilot.ts"
import { dateText } from "../../kit/display/facts.ts"

/** What fires a task, and when it does next or why it cannot. */
export function autopilotTriggerLabel({ kind, status, reason, next }: AutopilotTrigger): string {
  if (status !== "armed") return `${kind} — ${reason || "unavailable"}`
  if (!next) return kind
  const time = dateText(next, { weekday: "short", hour: "2-digit", minute: "2-digit" })
  return `${kind} · next ${time}`
}
