import type { Chat } from "../../common/records/chat.ts"
import type { LastChatConfig } from "../../common/records/workspace.ts"
import { cliEnginesAvailable, isCliEngineEnabled } from "../models/engines.ts"
import type { NewChatOptions } from "./actions/chats.ts"
import { offeredModel } from "./defaultModel.ts"
import { pushRecent } from "./nextChat.ts"
import { atFront, emptyProject, fileChat, unfoldedFor, WORKSPACE } from "./placement.ts"
import { showChat } from "./tiles.ts"
import type { WorkspaceState } from "./workspaceState.ts"

/** What a new chat takes over from the last choices, as far as they are still offered. */
export function newChatDefaults(state: Pick<WorkspaceState, "lastChatConfig" | "account">): LastChatConfig {
  const { model, effort, engine, claudeModel, claudeEffort } = state.lastChatConfig
  const usable = engine && isCliEngineEnabled(engine) && cliEnginesAvailable(state.account)
  return {
    model: offeredModel(model),
    ...(effort ? { effort } : {}),
    ...(usable ? { engine } : {}),
    ...(claudeModel ? { claudeModel } : {}),
    ...(claudeEffort ? { claudeEffort } : {}),
  }
}

/** The memory vaults that a chat uses. Undefined while no vault is known, an empty list when the user chose none. */
export function defaultMemoryVaults(
  state: Pick<WorkspaceState, "memoryVaults" | "settings">,
  chat?: Pick<Chat, "memoryVaultIds">,
): readonly string[] | undefined {
  const registered = state.memoryVaults.map((vault) => vault.id)
  if (registered.length === 0) return undefined
  for (const chosen of [chat?.memoryVaultIds, state.settings.defaultMemoryVaultIds]) {
    if (!chosen) continue
    const known = chosen.filter((id) => registered.includes(id))
    if (chosen.length === 0 || known.length > 0) return known
  }
  return registered.slice(0, 1)
}

/** Gives the default vaults to the chats that were made before any vault was known. */
export function backfillChatVaults(
  state: Pick<WorkspaceState, "chats" | "memoryVaults" | "settings">,
): WorkspaceState["chats"] {
  const vaults = defaultMemoryVaults(state)
  const missing = Object.values(state.chats).filter((chat) => !chat.memoryVaultIds)
  if (!vaults || missing.length === 0) return state.chats
  return {
    ...state.chats,
    ...Object.fromEntries(missing.map((chat) => [chat.id, { ...chat, memoryVaultIds: vaults }])),
  }
}

/** The apps that the account's team connects for everybody. */
export function orgAutoConnectAppIds(state: Pick<WorkspaceState, "account">): readonly string[] {
  return (state.account?.orgConfig?.onboarding?.autoConnectApps ?? []).map((app) => app.id)
}

/** Makes a chat and files it first in its list. Unless it is made in the background, it is the active one then. */
export function withNewChat(
  state: WorkspaceState,
  { chatId, newProjectId, now }: { readonly chatId: string; readonly newProjectId: string; readonly now: number },
  projectId: string | null | undefined,
  { title, model, groupId, inBackground }: NewChatOptions,
): Pick<WorkspaceState, "chats" | "projects" | "activeProjectId"> & Partial<WorkspaceState> {
  const wanted = projectId || state.activeProjectId
  const exists = state.projects.some((project) => project.id === wanted)
  const home = exists ? wanted : newProjectId
  const projects = exists ? state.projects : [...state.projects, emptyProject(home, WORKSPACE)]
  const memoryVaultIds = defaultMemoryVaults(state)
  const activeConnectors = orgAutoConnectAppIds(state)
  const chat: Chat = {
    id: chatId,
    projectId: home,
    title: title ?? "New chat",
    ...(model ? { model } : newChatDefaults(state)),
    messages: [],
    artifacts: [],
    createdAt: now,
    updatedAt: now,
    ...(memoryVaultIds ? { memoryVaultIds } : {}),
    ...(activeConnectors.length > 0 ? { activeConnectors } : {}),
  }
  const filed = {
    chats: { ...state.chats, [chatId]: chat },
    projects: fileChat(projects, chatId, { projectId: home, groupId: groupId ?? null }, atFront),
  }
  if (inBackground) return { ...filed, activeProjectId: state.activeProjectId || home }
  return {
    ...filed,
    projects: unfoldedFor(filed.projects, chatId),
    activeChatId: chatId,
    activeProjectId: home,
    recentChatIds: pushRecent(state.recentChatIds, chatId),
    ui: showChat(state, chatId),
  }
}
