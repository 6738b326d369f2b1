import { dateText } from "../../kit/display/facts.ts"
/** How long ago a note was saved. Both times in milliseconds. */
export function timeAgoWithWeeks(time: number, now: number): string {
  const minutes = Math.floor(Math.max(0, now - time) / 60_000)
  if (minutes < 1) return "just now"
  if (minutes < 60) return `${minutes}m ago`
  const hours = Math.floor(minutes / 60)
  if (hours < 24) return `${hours}h ago`
  const days = Math.floor(hours / 24)
  if (days < 7) return `${days}d ago`
  return days < 30 ? `${Math.floor(days / 7)}w ago` : dateText(time)
}
