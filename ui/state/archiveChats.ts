import type { Chat } from "../../common/records/chat.ts"
import { changedChat } from "./changes.ts"
import { isListed, pickNextChat } from "./nextChat.ts"
import { atFront, emptyProject, fileChat, findChatPlacement, WORKSPACE } from "./placement.ts"
import type { WorkspaceState } from "./workspaceState.ts"

/** Archives or restores chats. A restored chat that stands in no list is filed first in its project, or the active one. */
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
      // A project that was deleted here may be back from another computer, without the chats that were archived then.
      if (!isListed(chat) || findChatPlacement(projects, chat.id)) continue
      if (projects.length === 0) projects = [emptyProject(newProjectId, WORKSPACE)]
      const own = projects.find((project) => project.id === chat.projectId)
      const home = own ?? projects.find((project) => project.id === activeProjectId) ?? projects[0]!
      if (!own) activeProjectId = home.id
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
