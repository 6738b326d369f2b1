import { ASSISTANT_CHAT_ID } from "../../../common/records/workspace.ts"
import { getBridge } from "../../bridge.ts"
import {
  withClosedPanel,
  withGrid,
  withRevealedPanel,
  withSelectedChat,
  withSelectedTile,
  withSingleView,
  withSwappedTiles,
} from "../panels.ts"
import { quietly } from "../quietly.ts"
import type { Slice } from "../slice.ts"
import { currentTiles } from "../tiles.ts"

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
  /** Settles when the window has its new shape. */
  setCompanion: (on: boolean, chatId?: string | null, declined?: boolean) => Promise<void>
}

export const panelActions: Slice<PanelActions> = (set, get) => ({
  selectChat(chatId) {
    const chat = get().chats[chatId]
    if (!chat) return
    if (chatId === ASSISTANT_CHAT_ID) get().toggleAssistant(true)
    else set((state) => withSelectedChat(state, chatId))
  },

  selectTile: (tileId) => set((state) => withSelectedTile(state, tileId)),

  revealTile(id) {
    if (id === ASSISTANT_CHAT_ID) get().toggleAssistant(true)
    else set((state) => withRevealedPanel(state, id))
  },

  removeTile(tileId) {
    const chat = get().chats[tileId]
    set((state) => withClosedPanel(state, tileId))
    if (chat) get().logEvent("chat_closed", `Closed "${chat.title}"`, tileId)
    void get().saveLayout()
  },

  swapTiles: (tileId, otherId) => set(({ ui }) => ({ ui: withSwappedTiles(ui, tileId, otherId) })),

  addChatTile() {
    set((state) => ({ ui: { ...state.ui, multiView: true, tiles: currentTiles(state) } }))
    const chatId = get().createChat()
    void get().saveLayout()
    return chatId
  },

  toggleFullscreen: (tileId) =>
    set(({ ui }) => ({ ui: { ...ui, fullscreenTileId: ui.fullscreenTileId === tileId ? null : tileId } })),

  toggleMultiView() {
    set((state) => (state.ui.multiView ? withSingleView(state) : withGrid(state)))
    void get().saveLayout()
  },

  async setCompanion(on, chatId, declined = false) {
    const { companion, companionDeclined } = get().ui
    if (on ? companion || companionDeclined : !companion && !declined) return
    const shapeWindow = () => quietly(getBridge()?.setCompanion?.(on))
    // The workspace comes when there is room for it: a narrow window would show the phone's layout.
    if (!on) await shapeWindow()
    set(({ ui, activeChatId }) => ({
      ui: {
        ...ui,
        companion: on,
        companionChatId: on ? chatId || activeChatId || null : null,
        companionDeclined: !on && declined,
      },
    }))
    if (on) await shapeWindow()
  },
})
