const MIN_WIDTH = 320
const MAX_WIDTH = 1100
const ROOM_FOR_CHAT = 420

/** Holds the panel beside a chat to a width that leaves the chat readable. */
export function clampDockWidth(width: number): number {
  const windowWidth = typeof window === "undefined" ? 1400 : window.innerWidth
  const upper = Math.max(MIN_WIDTH, Math.min(MAX_WIDTH, windowWidth - ROOM_FOR_CHAT))
  return Math.max(MIN_WIDTH, Math.min(upper, Math.round(width)))
}
