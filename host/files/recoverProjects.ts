import { listOf, recordOf } from "../../common/json.ts"
import type { Chat } from "../../common/records/chat.ts"
import type { Project } from "../../common/records/workspace.ts"

// The list may come from an older version.
const chatIdsOf = (list: unknown) => listOf(recordOf(list).chatIds) as readonly string[]

/**
 * The projects after the newest list of them was lost: every chat that `known` does not show goes back into its own
 * project, or into a new one in that project's place. Archived chats are found without one.
 */
export function recoverProjects(known: readonly Project[], chats: readonly Chat[]): readonly Project[] {
  const shown = new Set(known.flatMap((project) => [project, ...listOf(project.groups)].flatMap(chatIdsOf)))
  const lost = chats.filter((chat) => chat.projectId && !chat.archived && !shown.has(chat.id))
  const lostOf = (projectId: string) => lost.filter((chat) => chat.projectId === projectId).map((chat) => chat.id)

  const knownIds = new Set(known.map((project) => project.id))
  const missingIds = [...new Set(lost.map((chat) => chat.projectId))].filter((id) => !knownIds.has(id))
  return [
    ...known.map((project) => ({ ...project, chatIds: [...chatIdsOf(project), ...lostOf(project.id)] })),
    ...missingIds.map((id, index) => ({
      id,
      name: `Recovered project ${index + 1}`,
      path: "",
      groups: [],
      chatIds: lostOf(id),
    })),
  ]
}
