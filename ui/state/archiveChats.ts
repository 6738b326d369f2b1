import type { Chat } from "../../common/records/chat.ts"
import { changedChat } from "./changes.ts"
import { isListed, pickNextChat } from "./nextChat.ts"
import { atFront, emptyProject, fileChat } from "./placement.ts"
import type { WorkspaceState } from "./workspaceState.ts"

/** Archives or restores chats. A restored chat whose project is gone is filed first in the active one. */
export function withArchived(
  state: WorkspaceState,
  chatIds: readonly string[],
  archived: boolean,
  { newProjectId, now }: { readonly newProjectId: string; readonly now: number },
): Partial<WorkspaceState> {
  const changed = chatIds.map(
    (id): Chat => changedChat(state.chats[id]!, { archived: archived ? true : undefined, updatedAt: now }),
  )
  let { projects, activeProjectId } = state
  if (!archived) {
    for (const [index, chat] of changed.entries()) {
      if (!isListed(chat) || projects.some((project) => project.id === chat.projectId)) continue
      if (projects.length === 0) projects = [emptyProject(newProjectId, "Workspace")]
      const home = projects.find((project) => project.id === activeProjectId) ?? projects[0]!
      activeProjectId = home.id
      projects = fileChat(projects, chat.id, { projectId: home.id }, atFront)
      changed[index] = { ...chat, projectId: home.id }
    }
  }
  const chats = { ...state.chats, ...Object.fromEntries(changed.map((chat) => [chat.id, chat])) }
  const active = state.chats[state.activeChatId]
  const leaves = archived && active !== undefined && chatIds.includes(active.id)
  return {
    chats,
    projects,
    activeProjectId,
    activeChatId: leaves ? pickNextChat(chats, state.recentChatIds, active.id, active.projectId) : state.activeChatId,
    recentChatIds: archived ? state.recentChatIds.filter((id) => !chatIds.includes(id)) : state.recentChatIds,
  }
}
