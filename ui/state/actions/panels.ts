import type { Slice } from "../slice.ts"

export interface PanelActions {
  selectChat: (chatId: string) => void
  selectTile: (tileId: string) => void
  revealTile: (id: string) => void
  removeTile: (tileId: string) => void
  swapTiles: (tileId: string, otherId: string) => void
  addChatTile: () => string
  toggleFullscreen: (tileId: string) => void
  toggleMultiView: () => void
  /** `declined`: the user put the window back, so this run leaves it alone. */
  setCompanion: (on: boolean, chatId?: string | null, declined?: boolean) => void
}

export const panelActions: Slice<PanelActions> = () => ({}) as PanelActions
