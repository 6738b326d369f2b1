import type { NavTab } from "../../../common/records/workspace.ts"
import { textScale } from "../textScale.ts"

const MIN_WIDTH = 360
const MAX_WIDTH = 900
const ROOM_FOR_VIEW = 160
/** With less than this beside the Assistant a chat cannot be read. The list of projects has folded by then. */
const ROOM_FOR_CHAT = 248
const ROOM_FOR_OTHERS = 520

/** The window's width as the page is drawn: at twice the text size there is room for half as much. */
const drawnWindowWidth = () => (typeof window === "undefined" ? 1400 : window.innerWidth / textScale())

/** Holds the Assistant to a width that leaves something of the workspace beside it. */
export function clampAssistantWidth(width: number, windowWidth = drawnWindowWidth()): number {
  const upper = Math.max(MIN_WIDTH, Math.min(MAX_WIDTH, windowWidth - ROOM_FOR_VIEW))
  return Math.max(MIN_WIDTH, Math.min(upper, Math.round(width)))
}

/** The same, but in a small window it gives way to the view as far as it can. */
export function assistantWidthBeside(tab: NavTab, width: number, windowWidth = drawnWindowWidth()): number {
  const room = tab === "sessions" ? ROOM_FOR_CHAT : ROOM_FOR_OTHERS
  return Math.max(MIN_WIDTH, Math.min(clampAssistantWidth(width, windowWidth), Math.floor(windowWidth - room)))
}

/** Whether a chat can be read beside the Assistant. */
export const hasRoomBesideAssistant = (windowWidth = drawnWindowWidth()) => windowWidth >= MIN_WIDTH + ROOM_FOR_CHAT
