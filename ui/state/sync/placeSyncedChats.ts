import type { Chat } from "../../../common/records/chat.ts"
import { type ChatGroup, groupColorNames, type Project } from "../../../common/records/workspace.ts"
import { atEnd, changeProject, emptyProject, fileChat, findChatPlacement, newGroup } from "../placement.ts"
import type { ChatPlacement, SyncedChat } from "./payload.ts"

interface Filed {
  readonly projects: readonly Project[]
  readonly chats: readonly Chat[]
}

/** Files chats from another device where they stand there: by id, else by name, else in a new project or group. */
export function placeSyncedChats(
  projects: readonly Project[],
  synced: readonly SyncedChat[],
  fallbackProjectId: string | undefined,
): Filed {
  const theirIds = new Set(synced.flatMap(({ placement }) => placement?.projectId ?? []))
  let filed = projects
  const chats = synced.map(({ chat, placement, isFiled }) => {
    if (isFiled) return chat
    const target = placement ? findOrCreateSyncProject(filed, placement, theirIds) : undefined
    const project =
      target?.project ??
      filed.find(({ id }) => id === chat.projectId) ??
      filed.find(({ id }) => id === fallbackProjectId)
    if (!project) return chat
    const inGroup = ensureSyncGroup(target?.projects ?? filed, project, placement)
    filed = moveTo(inGroup.projects, chat.id, project.id, inGroup.groupId)
    return chat.projectId === project.id ? chat : { ...chat, projectId: project.id }
  })
  return { projects: filed, chats }
}

/** A chat that already is there keeps its place in the list. */
function moveTo(projects: readonly Project[], chatId: string, projectId: string, groupId: string | null) {
  const place = findChatPlacement(projects, chatId)
  if (place?.projectId === projectId && place.groupId === groupId) return projects
  return fileChat(projects, chatId, { projectId, groupId }, atEnd)
}

function findOrCreateSyncProject(
  projects: readonly Project[],
  { projectId, projectName }: ChatPlacement,
  theirIds: ReadonlySet<string>,
) {
  // Where they have two of one name, they are not to become one here.
  const namesake = ({ id, name }: Project) => sameName(name, projectName) && !theirIds.has(id)
  const known = projects.find(({ id }) => id === projectId) ?? projects.find(namesake)
  if (known) return { projects, project: known }
  const project = emptyProject(projectId, projectName)
  return { projects: [...projects, project], project }
}

function ensureSyncGroup(projects: readonly Project[], project: Project, placement: ChatPlacement | undefined) {
  if (!placement?.groupId) return { projects, groupId: null }
  const { groupId, groupName = "Group", groupColor } = placement
  const { groups } = projects.find(({ id }) => id === project.id)!
  const known = groups.find(({ id }) => id === groupId) ?? groups.find(({ name }) => sameName(name, groupName))
  if (known) return { projects, groupId: known.id }
  const fresh = newGroup({ ...project, groups }, groupId, groupName)
  const color = groupColorNames.find((name) => name === groupColor) ?? fresh.color
  const group: ChatGroup = { ...fresh, color }
  return { projects: changeProject(projects, project.id, () => ({ groups: [...groups, group] })), groupId }
}

/** Whether the project that holds a chat here is the one that holds it there, which may have another id. */
export function isSameProject(projects: readonly Project[], localId: string, placement: ChatPlacement): boolean {
  const project = projects.find(({ id }) => id === localId)
  return project !== undefined && (localId === placement.projectId || sameName(project.name, placement.projectName))
}

function sameName(name: string, other: string): boolean {
  return name.trim().toLowerCase() === other.trim().toLowerCase()
}
