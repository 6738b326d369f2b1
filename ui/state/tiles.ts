import type { UiState } from "../../common/records/settings.ts"
import type { Tile } from "../../common/records/workspace.ts"
import { isListed } from "./nextChat.ts"
import type { WorkspaceState } from "./workspaceState.ts"

type View = Pick<WorkspaceState, "ui" | "chats" | "activeChatId">

/** The panels of the grid, or what stands in their place while there are none: the active chat. */
export function currentTiles({ ui, chats, activeChatId }: View): readonly Tile[] {
  if (ui.tiles.length > 0) return ui.tiles
  return chats[activeChatId] ? [{ id: activeChatId, kind: "chat" }] : []
}

/** The panel where the user looks, in the grid or alone. */
export const panelInFocus = ({ ui, activeChatId }: Omit<View, "chats">): string =>
  (ui.multiView ? ui.activeTileId : ui.solo?.id) ?? activeChatId

/** Puts a chat on screen: as a focused tile of the grid, or alone. */
export function showChat(state: View, chatId: string): UiState {
  const ui = { ...state.ui, pendingRow: `chat:${chatId}` }
  if (!ui.multiView) return ui.solo ? { ...ui, solo: null, activeTileId: null } : ui
  const shown = ui.tiles.some((tile) => tile.kind === "chat" && tile.id === chatId)
  const tiles = shown
    ? ui.tiles
    : [...currentTiles(state).filter((tile) => tile.id !== chatId), { id: chatId, kind: "chat" } as const]
  // Behind another panel that has the whole grid nobody would see it.
  const fullscreenTileId = ui.fullscreenTileId === chatId ? chatId : null
  return { ...ui, tiles, activeTileId: chatId, fullscreenTileId }
}

/** The interface without the panels that are gone. The focus moves to the first one that is left. */
export function withoutPanels(ui: UiState, isGone: (id: string) => boolean): UiState {
  const { tiles, activeTileId, fullscreenTileId, solo } = ui
  const gone = (id: string | null | undefined) => typeof id === "string" && isGone(id)
  if (!gone(activeTileId) && !gone(fullscreenTileId) && !gone(solo?.id) && !tiles.some(({ id }) => isGone(id))) {
    return ui
  }
  const left = tiles.filter(({ id }) => !isGone(id))
  return {
    ...ui,
    tiles: left,
    activeTileId: gone(activeTileId) ? (left[0]?.id ?? null) : activeTileId,
    fullscreenTileId: gone(fullscreenTileId) ? null : fullscreenTileId,
    solo: gone(solo?.id) ? null : solo,
  }
}

/** The chat in focus after the focused panel was closed. */
export function chatAfterClosing(
  state: View & Pick<WorkspaceState, "activeProjectId">,
  next: Tile | undefined,
): string {
  if (next?.kind === "chat") return next.id
  const { chats, activeChatId, activeProjectId } = state
  if (chats[activeChatId]) return activeChatId
  const live = Object.values(chats).filter((chat) => isListed(chat) && !chat.archived)
  return (live.find((chat) => chat.projectId === activeProjectId) ?? live[0])?.id ?? ""
}
