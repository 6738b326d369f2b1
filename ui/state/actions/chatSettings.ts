import type { Chat, PlaybookFile } from "../../../common/records/chat.ts"
import type { EffortLevel } from "../../../common/records/models.ts"
import type { PermissionMode } from "../../../common/records/tools.ts"
import type { LastChatConfig } from "../../../common/records/workspace.ts"
import { permissionModeOf } from "../../../common/tools/permissionModeOf.ts"
import { cliEnginesAvailable } from "../../models/engines.ts"
import { changeChat, withFields } from "../changes.ts"
import type { Slice } from "../slice.ts"
import type { EngineId } from "../turnDrivers.ts"

export interface ChatSettingsActions {
  setChatModel: (chatId: string, modelId: string) => void
  setChatEffort: (chatId: string, effort?: EffortLevel | null) => void
  setChatEngine: (chatId: string, engine: EngineId) => void
  setChatClaudeModel: (chatId: string, modelId?: string | null) => void
  setChatClaudeEffort: (chatId: string, effort?: string | null) => void
  setChatFastMode: (chatId: string, on: boolean) => void
  setChatPermissionMode: (chatId: string, mode: PermissionMode) => void
  setChatDeepDive: (chatId: string, depth?: string | null) => void
  setChatPlanMode: (chatId: string, on: boolean) => void
  setChatAddDirs: (chatId: string, folders: readonly string[]) => void
  setChatPersona: (chatId: string, persona: string) => void
  /** These three: without a chat id, the active chat. */
  attachPlaybook: (playbookId?: string | null, chatId?: string) => void
  setChatTemplates: (templateIds: readonly string[], chatId?: string) => void
  setChatPlaybookFiles: (files: readonly PlaybookFile[], chatId?: string) => void
  setChatMemoryVaults: (chatId: string, vaultIds: readonly string[]) => void
}

export const chatSettingsActions: Slice<ChatSettingsActions> = (set, get) => {
  const change = (chatId: string | undefined, fields: Partial<Chat>) =>
    set((state) => changeChat(state, chatId || state.activeChatId, fields))

  /** A choice that the next new chat starts from. */
  const choose = (chatId: string, fields: Partial<Chat>, remembered: Partial<LastChatConfig>) =>
    set((state) => {
      const chat = state.chats[chatId]
      if (!chat) return {}
      const lastChatConfig = withFields(state.lastChatConfig, { engine: chat.engine, ...remembered })
      return { ...changeChat(state, chatId, fields), lastChatConfig }
    })

  return {
    setChatModel: (chatId, model) => choose(chatId, { model, effort: undefined }, { model, effort: undefined }),
    setChatEffort: (chatId, value) => {
      const effort = value || undefined
      choose(chatId, { effort }, { effort })
    },

    setChatEngine(chatId, engine) {
      const { account, chats } = get()
      const wanted = engine === "pmr" ? undefined : engine
      if (wanted && !cliEnginesAvailable(account)) return
      if (chats[chatId]?.engine === wanted) return
      choose(
        chatId,
        {
          engine: wanted,
          claudeSessionId: undefined,
          cliSessionBorrowed: undefined,
          claudeStats: undefined,
          claudeModel: undefined,
          claudeEffort: undefined,
          cliPlaybookId: undefined,
          cliDeepDive: undefined,
        },
        { engine: wanted, claudeModel: undefined, claudeEffort: undefined },
      )
    },

    setChatClaudeModel: (chatId, value) => {
      const claudeModel = value || undefined
      choose(chatId, { claudeModel }, { claudeModel, claudeEffort: undefined })
    },
    setChatClaudeEffort: (chatId, value) => {
      const claudeEffort = value || undefined
      choose(chatId, { claudeEffort }, { claudeEffort })
    },

    setChatFastMode: (chatId, on) => change(chatId, { fastMode: on || undefined }),

    setChatPermissionMode: (chatId, permissionMode) =>
      set((state) =>
        changeChat(state, chatId, (chat) => {
          const before = permissionModeOf(chat)
          const remembered = before === "plan" ? chat.prePlanPermissionMode : before
          return { permissionMode, prePlanPermissionMode: permissionMode === "plan" ? remembered : undefined }
        }),
      ),

    setChatDeepDive: (chatId, depth) => change(chatId, { deepDive: depth || undefined }),
    setChatPlanMode: (chatId, on) => change(chatId, { cliPlanMode: on || undefined }),
    setChatAddDirs: (chatId, folders) => change(chatId, { cliAddDirs: unlessEmpty(folders) }),
    setChatPersona: (chatId, persona) => change(chatId, { cliPersona: persona.trim() ? persona : undefined }),
    attachPlaybook: (playbookId, chatId) => change(chatId, { playbookId: playbookId || undefined }),
    setChatTemplates: (templateIds, chatId) => change(chatId, { templateIds: unlessEmpty(templateIds) }),
    setChatPlaybookFiles: (files, chatId) => change(chatId, { playbookFiles: unlessEmpty(files) }),

    setChatMemoryVaults(chatId, vaultIds) {
      const memoryVaultIds = [...new Set(vaultIds)].filter(Boolean)
      if (get().chats[chatId]) {
        set((state) => ({
          ...changeChat(state, chatId, { memoryVaultIds }),
          settings: { ...state.settings, defaultMemoryVaultIds: memoryVaultIds },
        }))
      }
      void get().saveLayout()
    },
  }
}

function unlessEmpty<Element>(list: readonly Element[]): readonly Element[] | undefined {
  return list.length > 0 ? list : undefined
}
