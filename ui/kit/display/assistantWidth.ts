import { textScale } from "../textScale.ts"

const MIN_WIDTH = 360
const MAX_WIDTH = 900
const ROOM_FOR_VIEW = 160

/** Holds the Assistant to a width that leaves something of the workspace beside it. */
export function clampAssistantWidth(width: number): number {
  const windowWidth = typeof window === "undefined" ? 1400 : window.innerWidth / textScale()
  const upper = Math.max(MIN_WIDTH, Math.min(MAX_WIDTH, windowWidth - ROOM_FOR_VIEW))
  return Math.max(MIN_WIDTH, Math.min(upper, Math.round(width)))
}
