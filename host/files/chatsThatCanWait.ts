import { type JsonRecord, listOf, recordOf } from "../../common/json.ts"

/**
 * The chats that a window can begin without, in the order in which it will need them: the rows of its sidebar from the
 * top, then what is folded away. The open chat is not among them, nor any that no project lists, such as the
 * Assistant's: the page would make those anew if it missed them.
 */
export function chatsThatCanWait({ projects, activeChatId }: JsonRecord): readonly string[] {
  const lists = listOf(projects)
    .map(recordOf)
    .flatMap((project) =>
      [...listOf(project.groups).map(recordOf), project].map(({ chatIds, collapsed }) => ({
        ids: listOf(chatIds).filter((id) => typeof id === "string"),
        isFolded: Boolean(collapsed || project.collapsed),
      })),
    )
  const inOrder = [...lists.filter(({ isFolded }) => !isFolded), ...lists.filter(({ isFolded }) => isFolded)]
  return [...new Set(inOrder.flatMap(({ ids }) => ids))].filter((id) => id !== activeChatId)
}
