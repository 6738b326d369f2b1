import { folderApart } from "../../common/folderApart.ts"
import type { Chat } from "../../common/records/chat.ts"
import { searchForm } from "../../common/searchFor.ts"
import { withFields } from "./changes.ts"
import { workingFolder } from "./folders.ts"
import { isListed } from "./nextChat.ts"
import type { WorkspaceState } from "./workspaceState.ts"

type Chats = Readonly<Record<string, Chat>>

/** The same for both directions. */
export function linkPairKey(chatId: string, otherId: string): string {
  return chatId < otherId ? `${chatId}|${otherId}` : `${otherId}|${chatId}`
}

/** The chats that the agent of this one may consult, in the order in which they were linked. */
export function linkedChatsOf(
  chat: Pick<Chat, "id" | "linkedChatIds">,
  chats: Chats,
): readonly { readonly id: string; readonly title: string }[] {
  return [...new Set(chat.linkedChatIds)].flatMap((id) => {
    const linked = chats[id]
    if (!linked || id === chat.id || linked.archived || !isListed(linked)) return []
    return [{ id, title: linked.title || "Untitled chat" }]
  })
}

/** The same as the agent calls them: of two with one title, "Receipts (2025/Taxes)". */
export function linkedChatsApart(chat: Chat, state: Pick<WorkspaceState, "chats" | "projects">) {
  const linked = linkedChatsOf(chat, state.chats)
  return linked.map(({ id, title }) => {
    const namesakes = linked.filter((other) => other.id !== id && searchForm(other.title) === searchForm(title))
    const folder = namesakes.length > 0 && workingFolder(state, id)
    const others = namesakes.map((other) => workingFolder(state, other.id))
    return { id, title: folder ? `${title} (${folderApart(folder, others)})` : title }
  })
}

export function withLink(chats: Chats, chatId: string, otherId: string): Chats {
  const chat = chats[chatId]
  const other = chats[otherId]
  if (!chat || !other || chat === other || chat.linkedChatIds?.includes(otherId)) return chats
  return { ...chats, [chatId]: linkedTo(chat, otherId), [otherId]: linkedTo(other, chatId) }
}

/** Each side that is left learns of it at its next turn. */
export function withoutLink(chats: Chats, chatId: string, otherId: string): Chats {
  const chat = chats[chatId]
  const other = chats[otherId]
  if (!chat && !other) return chats
  return {
    ...chats,
    ...(chat ? { [chatId]: unlinkedFrom(chat, otherId, other) } : {}),
    ...(other ? { [otherId]: unlinkedFrom(other, chatId, chat) } : {}),
  }
}

function linkedTo(chat: Chat, otherId: string): Chat {
  return { ...chat, linkedChatIds: [...new Set([...(chat.linkedChatIds ?? []), otherId])] }
}

function unlinkedFrom(chat: Chat, otherId: string, other: Chat | undefined): Chat {
  const links = chat.linkedChatIds?.filter((id) => id !== otherId) ?? []
  const title = other?.title ? `"${other.title}"` : "a chat"
  const note = `The user unlinked the chat ${title} from this one - you can no longer consult it.`
  return withFields(chat, {
    linkedChatIds: links.length > 0 ? links : undefined,
    pendingLinkNotes: [...(chat.pendingLinkNotes ?? []), note],
  })
}
