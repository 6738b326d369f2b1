import type { AutopilotTrigger } from "../../../common/records/autopilot.ts"

/** What fires a task, and when it does next or why it cannot. */
export function autopilotTriggerLabel({ kind, status, reason, next }: AutopilotTrigger): string {
  if (status !== "armed") return `${kind} — ${reason || "unavailable"}`
  if (!next) return kind
  const time = new Date(next).toLocaleString(undefined, { weekday: "short", hour: "2-digit", minute: "2-digit" })
  return `${kind} · next ${time}`
}
