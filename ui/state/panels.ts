import type { UiState } from "../../common/records/settings.ts"
import type { Tile } from "../../common/records/workspace.ts"
import { pushRecent } from "./nextChat.ts"
import { chatAfterClosing, currentTiles, showChat, withoutPanels } from "./tiles.ts"
import type { WorkspaceState } from "./workspaceState.ts"

// Which panels are on screen: one chat (or a terminal in its place), or the grid.

type Change = Partial<WorkspaceState>

export function withSelectedChat(state: WorkspaceState, chatId: string): Change {
  const chat = state.chats[chatId]!
  const ui = showChat(state, chatId)
  const activeArtifactId = chat.artifacts.at(-1)?.id ?? ui.activeArtifactId
  const isSame = activeArtifactId === ui.activeArtifactId && !ui.coveredChatId
  return {
    ...withChatInFocus(state, chatId),
    ui: isSame ? ui : { ...ui, activeArtifactId, coveredChatId: null },
  }
}

export function withSelectedTile(state: WorkspaceState, tileId: string): Change {
  const tile = state.ui.tiles.find(({ id }) => id === tileId)
  if (!tile) return {}
  const ui = { ...state.ui, activeTileId: tileId }
  return tile.kind === "chat" && state.chats[tileId] ? { ...withChatInFocus(state, tileId), ui } : { ui }
}

/** Brings a chat or terminal on screen, wherever it is. */
export function withRevealedPanel(state: WorkspaceState, id: string): Change {
  const { ui, terminals, chats } = state
  const isTerminal = terminals[id] !== undefined
  if (!isTerminal && !chats[id]) return {}
  const tile: Tile = { id, kind: isTerminal ? "terminal" : "chat" }
  if (!ui.multiView) {
    const alone = { ...ui, activeTileId: id, solo: isTerminal ? tile : null }
    return isTerminal ? { ui: alone } : { ...withChatInFocus(state, id), ui: alone }
  }
  const tiles = withTile(currentTiles(state), tile)
  return {
    ui: { ...ui, tiles, activeTileId: id, fullscreenTileId: null },
    ...(isTerminal ? {} : { activeChatId: id, activeProjectId: projectInFocus(state, id) }),
  }
}

/** Closes a panel; a chat stays in the workspace. */
export function withClosedPanel(state: WorkspaceState, id: string): Change {
  const ui = withoutPanels(state.ui, (panel) => panel === id)
  const hadFocus = state.ui.activeTileId === id
  return { ui, ...(hadFocus ? { activeChatId: chatAfterClosing(state, ui.tiles[0]) } : {}) }
}

export function withSwappedTiles(ui: UiState, tileId: string, otherId: string): UiState {
  const a = ui.tiles.findIndex(({ id }) => id === tileId)
  const b = ui.tiles.findIndex(({ id }) => id === otherId)
  if (a < 0 || b < 0 || a === b) return ui
  return { ...ui, tiles: ui.tiles.with(a, ui.tiles[b]!).with(b, ui.tiles[a]!) }
}

export function withGrid(state: WorkspaceState): Change {
  const { ui, terminals, activeChatId, chats } = state
  const solo = ui.solo && terminals[ui.solo.id] ? ui.solo : null
  const tiles = solo ? withTile(currentTiles(state), solo) : currentTiles(state)
  const focus = solo?.id ?? (chats[activeChatId] ? activeChatId : tiles[0]?.id)
  return { ui: { ...ui, multiView: true, tiles, solo: null, activeTileId: focus ?? null } }
}

/** The grid's arrangement is not kept. */
export function withSingleView(state: WorkspaceState): Change {
  const { ui, terminals, activeChatId, chats } = state
  const focused = ui.tiles.find(({ id }) => id === ui.activeTileId)
  const solo = focused?.kind === "terminal" && terminals[focused.id] ? focused : null
  const firstChat = ui.tiles.find(({ id, kind }) => kind === "chat" && chats[id])
  return {
    activeChatId: chats[activeChatId] ? activeChatId : (firstChat?.id ?? activeChatId),
    ui: { ...ui, multiView: false, tiles: [], solo, activeTileId: solo?.id ?? null, fullscreenTileId: null },
  }
}

export function withTile(tiles: readonly Tile[], tile: Tile): readonly Tile[] {
  return tiles.some(({ id }) => id === tile.id) ? tiles : [...tiles, tile]
}

function withChatInFocus(state: WorkspaceState, chatId: string): Change {
  return {
    activeChatId: chatId,
    activeProjectId: projectInFocus(state, chatId),
    recentChatIds: pushRecent(state.recentChatIds, chatId),
  }
}

/** The chat's project. Chats beside documents have none, and an archived chat may have lost its own. */
function projectInFocus({ chats, projects, activeProjectId }: WorkspaceState, chatId: string): string {
  const { projectId } = chats[chatId]!
  return projects.some(({ id }) => id === projectId) ? projectId : activeProjectId
}
