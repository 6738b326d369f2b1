import type { Routine } from "../../common/records/automation.ts"
import type { Chat } from "../../common/records/chat.ts"
import { goesWithProject } from "./removeProject.ts"

const NAMED = 3

/**
 * For the question before these chats are deleted, or their whole project: the routines that make themselves new chats then.
 * One that was put into a chat ends with it. "" for none.
 */
export function routinesThatGoOn(routines: readonly Routine[], chats: readonly Chat[], projectId?: string): string {
  const deleted = projectId ? chats.filter((chat) => goesWithProject(chat, projectId)) : chats
  const names = routines
    .filter(
      ({ enabled, target }) => enabled && !(target?.kind === "chat" && deleted.some(({ id }) => id === target.chatId)),
    )
    .filter(
      (routine) =>
        (projectId && routine.projectId === projectId) || deleted.some((chat) => chat.routineId === routine.id),
    )
    .map(({ name }) => `“${name}”`)
  if (names.length === 0) return ""
  if (names.length === 1) return `The routine ${names[0]} goes on until you switch it off.`
  const more = names.length - NAMED
  const told = more > 0 ? [...names.slice(0, NAMED), `${more} more`] : names
  return `The routines ${new Intl.ListFormat("en").format(told)} go on until you switch them off.`
}
