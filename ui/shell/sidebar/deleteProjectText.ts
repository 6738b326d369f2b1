import { countOf } from "../../../common/countOf.ts"

import type { Chat } from "../../../common/records/chat.ts"
import type { Project } from "../../../common/records/workspace.ts"

/** What happens to the chats of a project that is deleted. */
export function deleteProjectText(project: Project, chats: Readonly<Record<string, Chat>>): string {
  const ids = [...project.chatIds, ...project.groups.flatMap((group) => group.chatIds)]
  const archived = ids.filter((id) => chats[id]?.archived).length
  const active = ids.length - archived
  if (active > 0) {
    const kept = archived > 0 ? ` ${countOf(archived, "archived chat")} kept.` : ""
    return `This permanently deletes ${countOf(active, "chat")}.${kept}`
  }
  return archived > 0
    ? `No active chats. ${countOf(archived, "archived chat")} will be kept.`
    : "This project is empty."
}
