import { nanoid } from "nanoid"
import { countOf } from "../../../common/countOf.ts"
import type { ChatMoveTarget } from "../../../common/records/workspace.ts"
import { ASSISTANT_CHAT_ID } from "../../../common/records/workspace.ts"
import { withArchived } from "../archiveChats.ts"
import { changeChat } from "../changes.ts"
import { endChat } from "../endChat.ts"
import { withLink, withoutLink } from "../links.ts"
import { withMovedChat } from "../moveChat.ts"
import { withNewChat } from "../newChat.ts"
import { withoutChats } from "../removeChats.ts"
import { flushStateSave } from "../saving/schedule.ts"
import { noteDeletedChats } from "../sharedChats.ts"
import type { Slice } from "../slice.ts"

export interface NewChatOptions {
  readonly title?: string
  /** With a model of its own, the chat takes no effort or engine from the last one. */
  readonly model?: string
  readonly groupId?: string | null
  /** Nobody has asked for it just now: what the user has open, and works in, stays as it is. */
  readonly inBackground?: boolean
}

export interface ChatActions {
  createChat: (projectId?: string | null, options?: NewChatOptions) => string
  renameChat: (chatId: string, title: string) => void
  /** Archives, or restores. */
  archiveChat: (chatId: string) => void
  setChatArchived: (chatId: string, archived: boolean) => void
  archiveChats: (chatIds: readonly string[], archived: boolean) => void
  deleteChat: (chatId: string) => void
  deleteChats: (chatIds: readonly string[]) => void
  clearChat: (chatId: string) => void
  moveChatTo: (chatId: string, target: ChatMoveTarget) => void
  /** Asks first when the chat has links. */
  requestChatMove: (chatId: string, target: ChatMoveTarget) => void
  confirmChatMove: () => void
  cancelChatMove: () => void
  startLinking: (chatId: string) => void
  cancelLinking: () => void
  linkChats: (chatId: string, otherId: string) => void
  unlinkChats: (chatId: string, otherId: string) => void
}

export const chatActions: Slice<ChatActions> = (set, get) => {
  const permanent = (chatIds: readonly string[]) =>
    chatIds.filter((id) => id !== ASSISTANT_CHAT_ID && get().chats[id] !== undefined)

  /** Takes the chats out of the workspace, and with them what runs in them and what the host keeps of their turns. */
  const removeChats = (chatIds: readonly string[]) => {
    const { chats } = get()
    // By their files the host knows which pictures go with them.
    flushStateSave()
    noteDeletedChats(
      get,
      chatIds.map((id) => chats[id]!),
    )
    for (const id of chatIds) endChat(id)
    set((state) => withoutChats(state, chatIds))
  }

  return {
    createChat(projectId, options = {}) {
      const chatId = nanoid(8)
      const fresh = { chatId, newProjectId: nanoid(8), now: Date.now() }
      set((state) => withNewChat(state, fresh, projectId, options))
      const { title } = options
      get().logEvent("chat_created", title ? `Created chat "${title}"` : "Started a new chat", chatId)
      return chatId
    },

    renameChat: (chatId, title) =>
      set((state) => changeChat(state, chatId, { title, titleSetByUser: true, updatedAt: Date.now() })),

    archiveChat(chatId) {
      const chat = get().chats[chatId]
      if (!chat || chat.isAssistant) return
      const archived = !chat.archived
      set((state) => ({
        ...withArchived(state, [chatId], archived, { newProjectId: nanoid(8), now: Date.now() }),
        recentChatIds: state.recentChatIds.filter((id) => id !== chatId),
      }))
      const label = `${archived ? "Archived" : "Unarchived"} "${chat.title}"`
      get().logEvent(archived ? "chat_archived" : "chat_unarchived", label, chatId)
    },

    setChatArchived(chatId, archived) {
      const chat = get().chats[chatId]
      if (chat && Boolean(chat.archived) !== archived) get().archiveChat(chatId)
    },

    archiveChats(chatIds, archived) {
      const changed = permanent([...new Set(chatIds)]).filter((id) => Boolean(get().chats[id]?.archived) !== archived)
      if (changed.length === 0) return
      set((state) => withArchived(state, changed, archived, { newProjectId: nanoid(8), now: Date.now() }))
      const label = `${archived ? "Archived" : "Unarchived"} ${countOf(changed.length, "chat")}`
      get().logEvent(archived ? "chat_archived" : "chat_unarchived", label)
    },

    deleteChat(chatId) {
      const [id] = permanent([chatId])
      if (!id) return
      const { title } = get().chats[id]!
      removeChats([id])
      get().logEvent("chat_deleted", `Deleted "${title}"`)
    },

    deleteChats(chatIds) {
      const removed = permanent([...new Set(chatIds)])
      if (removed.length === 0) return
      removeChats(removed)
      get().logEvent("chat_deleted", `Deleted ${countOf(removed.length, "chat")}`)
    },

    clearChat: (chatId) =>
      set((state) =>
        changeChat(state, chatId, ({ compaction }) => ({
          messages: [],
          artifacts: [],
          updatedAt: Date.now(),
          // The summary stays, but it stands for none of the messages to come.
          ...(compaction ? { compaction: { ...compaction, through: 0 } } : {}),
          claudeSessionId: undefined,
          cliSessionBorrowed: undefined,
          claudeStats: undefined,
          cliPlaybookId: undefined,
          cliDeepDive: undefined,
          cliHistoryCutoff: undefined,
        })),
      ),

    moveChatTo: (chatId, target) => set((state) => withMovedChat(state, chatId, target, Date.now())),

    requestChatMove(chatId, dest) {
      const { chats, moveChatTo } = get()
      const linked = chats[chatId]?.linkedChatIds?.some((id) => chats[id])
      if (linked) set({ pendingChatMove: { chatId, dest } })
      else moveChatTo(chatId, dest)
    },

    confirmChatMove() {
      const { pendingChatMove, chats, unlinkChats, moveChatTo } = get()
      if (!pendingChatMove) return
      const { chatId, dest } = pendingChatMove
      for (const otherId of chats[chatId]?.linkedChatIds ?? []) unlinkChats(chatId, otherId)
      moveChatTo(chatId, dest)
      set({ pendingChatMove: null })
    },

    cancelChatMove: () => set({ pendingChatMove: null }),

    startLinking: (chatId) => set(({ chats }) => (chats[chatId] ? { linkingFrom: chatId } : {})),
    cancelLinking: () => set({ linkingFrom: null }),
    linkChats: (chatId, otherId) =>
      set(({ chats }) => ({ linkingFrom: null, chats: withLink(chats, chatId, otherId) })),
    unlinkChats: (chatId, otherId) => set(({ chats }) => ({ chats: withoutLink(chats, chatId, otherId) })),
  }
}
