import { type ChatGroup, type ChatMoveTarget, groupColorNames, type Project } from "../../common/records/workspace.ts"
import { mapChanged, withFields } from "./changes.ts"

// Where chats are filed: in one list of one project, either its own or that of one of its groups.

type Projects = readonly Project[]

/** The project that the application makes for chats without one. A second one is numbered. */
export const WORKSPACE = "Workspace"

export const isWorkspace = ({ name }: Project): boolean => /^Workspace(?: \d+)?$/.test(name)

export function emptyProject(id: string, name: string, path = ""): Project {
  return { id, name, path, groups: [], chatIds: [] }
}

export function changeProject(projects: Projects, projectId: string, change: (project: Project) => Partial<Project>) {
  return mapChanged(projects, (project) => (project.id === projectId ? withFields(project, change(project)) : project))
}

export function changeGroup(
  projects: Projects,
  projectId: string,
  groupId: string,
  change: (group: ChatGroup) => Partial<ChatGroup>,
): Projects {
  return changeProject(projects, projectId, ({ groups }) => ({
    groups: mapChanged(groups, (group) => (group.id === groupId ? withFields(group, change(group)) : group)),
  }))
}

/** Takes the chats out of every list. */
export function withoutFiled(projects: Projects, chatIds: ReadonlySet<string>): Projects {
  const keep = (list: readonly string[]) =>
    list.some((id) => chatIds.has(id)) ? list.filter((id) => !chatIds.has(id)) : list
  return mapChanged(projects, (project) =>
    withFields(project, {
      chatIds: keep(project.chatIds),
      groups: mapChanged(project.groups, (group) => withFields(group, { chatIds: keep(group.chatIds) })),
    }),
  )
}

/** Files a chat at a place of one list, after taking it out of every other. */
export function fileChat(
  projects: Projects,
  chatId: string,
  target: Pick<ChatMoveTarget, "projectId" | "groupId">,
  place: (list: readonly string[]) => number,
): Projects {
  const free = withoutFiled(projects, new Set([chatId]))
  const project = free.find(({ id }) => id === target.projectId)
  if (!project) return projects
  // Ids of groups also come from models. A chat in no list would be lost to the user.
  const groupId = project.groups.some(({ id }) => id === target.groupId) ? target.groupId : null
  const insert = ({ chatIds }: { readonly chatIds: readonly string[] }) => ({
    chatIds: chatIds.toSpliced(place(chatIds), 0, chatId),
  })
  return groupId ? changeGroup(free, project.id, groupId, insert) : changeProject(free, project.id, insert)
}

export const atFront = () => 0
export const atEnd = (list: readonly string[]) => list.length

/** Beside another chat of the same list, else at its end. */
export function besideChat(chatId: string | undefined, position: ChatMoveTarget["position"]) {
  return (list: readonly string[]) => {
    const index = chatId === undefined ? -1 : list.indexOf(chatId)
    if (index < 0) return list.length
    return position === "after" ? index + 1 : index
  }
}

/** The project and group that hold a chat. */
export function findChatPlacement(
  projects: Projects,
  chatId: string,
): { readonly projectId: string; readonly groupId: string | null } | undefined {
  for (const project of projects) {
    const group = project.groups.find(({ chatIds }) => chatIds.includes(chatId))
    if (group) return { projectId: project.id, groupId: group.id }
    if (project.chatIds.includes(chatId)) return { projectId: project.id, groupId: null }
  }
  return undefined
}

/** With the chat's project and group unfolded: its row can be seen. */
export function unfoldedFor(projects: Projects, chatId: string): Projects {
  const place = findChatPlacement(projects, chatId)
  if (!place) return projects
  const unfold = () => ({ collapsed: undefined })
  const withProject = changeProject(projects, place.projectId, unfold)
  return place.groupId ? changeGroup(withProject, place.projectId, place.groupId, unfold) : withProject
}

export function newGroup(project: Project, id: string, name: string): ChatGroup {
  const color = groupColorNames[project.groups.length % groupColorNames.length]!
  return { kind: "group", id, name, color, chatIds: [] }
}
