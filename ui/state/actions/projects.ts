import { nanoid } from "nanoid"
import type { GroupColor } from "../../../common/records/workspace.ts"
import { endChat } from "../endChat.ts"
import { endTerminal } from "../endTerminal.ts"
import { lastPathPart, pickFolder } from "../folders.ts"
import { changeGroup, changeProject, emptyProject, newGroup } from "../placement.ts"
import { goesWithProject, withoutGroup, withoutProject } from "../removeProject.ts"
import { noteDeletedChats } from "../sharedChats.ts"
import type { Slice } from "../slice.ts"
import { stopTurn } from "../turnDrivers.ts"

export interface ProjectActions {
  createProject: (name: string, path?: string) => string
  renameProject: (projectId: string, name: string) => void
  setProjectPath: (projectId: string, path: string) => void
  pickProjectFolder: () => Promise<void>
  toggleProjectCollapsed: (projectId: string) => void
  deleteProject: (projectId: string) => void
  createGroup: (projectId: string, name: string) => string
  renameGroup: (projectId: string, groupId: string, name: string) => void
  setGroupColor: (projectId: string, groupId: string, color: GroupColor) => void
  toggleGroupCollapsed: (projectId: string, groupId: string) => void
  deleteGroup: (projectId: string, groupId: string) => void
}

export const projectActions: Slice<ProjectActions> = (set, get) => ({
  createProject(name, path = "") {
    const id = nanoid(8)
    set(({ projects, ui }) => ({
      projects: [...projects, emptyProject(id, name, path)],
      activeProjectId: id,
      ui: { ...ui, pendingRow: `project:${id}` },
    }))
    return id
  },

  renameProject(projectId, name) {
    const trimmed = name.trim()
    if (trimmed) set(({ projects }) => ({ projects: changeProject(projects, projectId, () => ({ name: trimmed })) }))
  },

  setProjectPath(projectId, path) {
    const trimmed = path.trim()
    if (!trimmed || !get().projects.some(({ id }) => id === projectId)) return
    set(({ projects }) => ({ projects: changeProject(projects, projectId, () => ({ path: trimmed })) }))
    get().rememberFolder(trimmed)
  },

  async pickProjectFolder() {
    // Another project may be chosen while the dialog is open.
    const { activeProjectId } = get()
    const path = await pickFolder()
    if (!path) return
    const name = lastPathPart(path) || "Project"
    set(({ projects }) => ({
      projects: changeProject(projects, activeProjectId, () => ({ path, name })),
    }))
    await get().saveLayout()
  },

  toggleProjectCollapsed: (projectId) =>
    set(({ projects }) => ({
      projects: changeProject(projects, projectId, ({ collapsed }) => ({ collapsed: !collapsed })),
    })),

  deleteProject(projectId) {
    const { chats, terminals } = get()
    const deleted = Object.values(chats).filter((chat) => goesWithProject(chat, projectId))
    noteDeletedChats(get, deleted)
    for (const chat of Object.values(chats)) {
      if (chat.projectId !== projectId) continue
      if (chat.archived) stopTurn(chat.id)
      else endChat(chat.id)
    }
    for (const terminal of Object.values(terminals)) if (terminal.projectId === projectId) endTerminal(terminal.id)
    set((state) => withoutProject(state, projectId))
  },

  createGroup(projectId, name) {
    const id = nanoid(6)
    set(({ projects, ui }) => ({
      projects: changeProject(projects, projectId, (project) => ({
        groups: [...project.groups, newGroup(project, id, name)],
      })),
      ui: { ...ui, pendingRow: `group:${id}` },
    }))
    return id
  },

  renameGroup(projectId, groupId, name) {
    const trimmed = name.trim()
    if (!trimmed) return
    set(({ projects }) => ({ projects: changeGroup(projects, projectId, groupId, () => ({ name: trimmed })) }))
  },

  setGroupColor: (projectId, groupId, color) =>
    set(({ projects }) => ({ projects: changeGroup(projects, projectId, groupId, () => ({ color })) })),

  toggleGroupCollapsed: (projectId, groupId) =>
    set(({ projects }) => ({
      projects: changeGroup(projects, projectId, groupId, ({ collapsed }) => ({ collapsed: !collapsed })),
    })),

  deleteGroup: (projectId, groupId) => set((state) => withoutGroup(state, projectId, groupId, Date.now())),
})
