import type { Chat } from "../../common/records/chat.ts"
import { changedChat } from "./changes.ts"
import { pickNextChat } from "./nextChat.ts"
import { changeProject } from "./placement.ts"
import { withoutChats, withoutRecords } from "./removeChats.ts"
import { withoutPanels } from "./tiles.ts"
import type { WorkspaceState } from "./workspaceState.ts"

/** Removes a project with its terminals and chats. */
export function withoutProject(state: WorkspaceState, projectId: string): Partial<WorkspaceState> {
  if (!state.projects.some(({ id }) => id === projectId)) return {}
  const projects = state.projects.filter(({ id }) => id !== projectId)
  const activeProjectId = state.activeProjectId === projectId ? (projects[0]?.id ?? "") : state.activeProjectId
  const removedChats = Object.values(state.chats).filter((chat) => goesWithProject(chat, projectId))
  const terminalIds = new Set(
    Object.values(state.terminals).flatMap((terminal) => (terminal.projectId === projectId ? [terminal.id] : [])),
  )
  const left = withoutChats(
    { ...state, projects },
    removedChats.map(({ id }) => id),
  )
  return {
    ...left,
    removedProjectIds: [...state.removedProjectIds, projectId],
    activeProjectId,
    activeChatId: removedChats.some(({ id }) => id === state.activeChatId)
      ? pickNextChat(left.chats, left.recentChatIds, state.activeChatId, activeProjectId)
      : state.activeChatId,
    terminals: withoutRecords(state.terminals, terminalIds),
    ui: withoutPanels(left.ui, (id) => terminalIds.has(id)),
  }
}

/** Archived chats stay, and are filed again when they are restored. */
export const goesWithProject = (chat: Chat, projectId: string): boolean =>
  chat.projectId === projectId && !chat.archived

/** Dissolves a group. Its chats go to the end of the project's own list. */
export function withoutGroup(
  state: Pick<WorkspaceState, "projects" | "chats" | "terminals">,
  projectId: string,
  groupId: string,
  now: number,
): Partial<WorkspaceState> {
  const group = state.projects.find(({ id }) => id === projectId)?.groups.find(({ id }) => id === groupId)
  if (!group) return {}
  const members = group.chatIds.flatMap((id) => state.chats[id] ?? [])
  const terminals = Object.values(state.terminals).filter((terminal) => terminal.groupId === groupId)
  return {
    projects: changeProject(state.projects, projectId, ({ groups, chatIds }) => ({
      groups: groups.filter(({ id }) => id !== groupId),
      chatIds: [...chatIds, ...group.chatIds],
    })),
    chats: { ...state.chats, ...byId(members.map((chat) => changedChat(chat, { updatedAt: now }))) },
    terminals: { ...state.terminals, ...byId(terminals.map((terminal) => ({ ...terminal, groupId: null }))) },
  }
}

function byId<Value extends { readonly id: string }>(values: readonly Value[]): Readonly<Record<string, Value>> {
  return Object.fromEntries(values.map((value) => [value.id, value]))
}
