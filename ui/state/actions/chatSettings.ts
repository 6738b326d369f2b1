import type { PlaybookFile } from "../../../common/records/chat.ts"
import type { EffortLevel } from "../../../common/records/models.ts"
import type { PermissionMode } from "../../../common/records/tools.ts"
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

export const chatSettingsActions: Slice<ChatSettingsActions> = () => ({}) as ChatSettingsActions
