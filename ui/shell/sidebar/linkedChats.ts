import type { Chat } from "../../../common/records/chat.ts"
import { linkClusterColor } from "../../kit/display/groupColors.ts"

export type ChatListEntry =
  | { readonly kind: "chat"; readonly chat: Chat }
  | { readonly kind: "cluster"; readonly chats: readonly Chat[]; readonly color: string }

/** Draws linked chats of one list together, where the first of them stands. Links to other lists do not count. */
export function groupLinkedChats(list: readonly Chat[]): readonly ChatListEntry[] {
  const members = new Map(list.map((chat) => [chat.id, chat]))
  const clusterOf = new Map<string, number>()
  const clusters: Chat[][] = []
  for (const chat of list) {
    if (!clusterOf.has(chat.id)) reach(chat, clusters.push([]) - 1)
    clusters[clusterOf.get(chat.id)!]!.push(chat)
  }
  return clusters.map((chats) =>
    chats.length === 1
      ? { kind: "chat", chat: chats[0]! }
      : { kind: "cluster", chats, color: linkClusterColor(chats.map((chat) => chat.id)) },
  )

  function reach(start: Chat, cluster: number): void {
    const open = [start]
    for (let chat = open.pop(); chat; chat = open.pop()) {
      if (clusterOf.has(chat.id)) continue
      clusterOf.set(chat.id, cluster)
      for (const id of chat.linkedChatIds ?? []) {
        const linked = members.get(id)
        if (linked) open.push(linked)
      }
    }
  }
}
