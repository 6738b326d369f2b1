import type { Chat } from "../../../common/records/chat.ts"
import type { Project } from "../../../common/records/workspace.ts"
import { withFields } from "../changes.ts"
import { isListed } from "../nextChat.ts"
import { atFront, emptyProject, fileChat, WORKSPACE } from "../placement.ts"

interface Places {
  readonly projects: readonly Project[]
  readonly chats: Readonly<Record<string, Chat>>
}

/**
 * Brings the lists of the projects and the chats back together: a save that was cut off may have written only one of
 * them. Every chat ends in exactly one list. Only archived chats may have lost their project. `keepsPlace` is asked
 * about the other ids in the lists.
 */
export function repairPlaces(
  saved: readonly Project[],
  loaded: readonly Chat[],
  keepsPlace: (chatId: string) => boolean,
  newProjectId: string,
): Places {
  const belongs = new Map(loaded.filter(isListed).map((chat) => [chat.id, chat]))
  const places = new Map<string, string>()
  const once = (chatIds: readonly string[], projectId: string) =>
    chatIds.filter((id) => {
      const chat = belongs.get(id)
      const isHere = chat
        ? chat.projectId === projectId || !saved.some((project) => project.id === chat.projectId)
        : keepsPlace(id)
      return isHere && !places.has(id) && places.set(id, projectId)
    })
  let projects: readonly Project[] = saved.map((project) =>
    withFields(project, {
      groups: project.groups.map((group) => withFields(group, { chatIds: once(group.chatIds, project.id) })),
      chatIds: once(project.chatIds, project.id),
    }),
  )
  const chats = loaded.map((chat) => {
    if (!belongs.has(chat.id)) return chat
    const listedIn = places.get(chat.id)
    const isKnown = projects.some(({ id }) => id === chat.projectId)
    if (!listedIn && !isKnown && chat.archived) return chat
    if (!listedIn && projects.length === 0) projects = [emptyProject(newProjectId, WORKSPACE)]
    const projectId = listedIn ?? (isKnown ? chat.projectId : projects[0]!.id)
    if (!listedIn) projects = fileChat(projects, chat.id, { projectId }, atFront)
    return withFields(chat, { projectId })
  })
  return { projects, chats: Object.fromEntries(chats.map((chat) => [chat.id, chat])) }
}
