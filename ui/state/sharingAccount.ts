import type { Account } from "../../common/records/account.ts"
import type { Chat } from "../../common/records/chat.ts"
import { changeChat } from "./changes.ts"
import { separateWhileSending } from "./ownCopy.ts"
import type { GetState, SetState } from "./slice.ts"

// The chats stay when somebody signs out, but a chat is shared for one account. While another one is signed in it is an
// ordinary chat, so that nothing that is written then reaches the people of the first.

type Reader = Pick<Account, "id"> | null

/** The document by which whoever is signed in shares the chat with others. */
export function sharedDocOf(chat: Chat | undefined, account: Reader): string | undefined {
  const isMine = !chat?.sharedAccountId || chat.sharedAccountId === account?.id
  return isMine ? chat?.sharedDocId : undefined
}

export const findSharedChat = (
  { chats, account }: { readonly chats: Readonly<Record<string, Chat>>; readonly account: Reader },
  docId: string,
): Chat | undefined => Object.values(chats).find((chat) => sharedDocOf(chat, account) === docId)

/** The chat goes on as the user's own. */
export const sharingEnded = {
  sharedDocId: undefined,
  sharedRole: undefined,
  sharedOwner: undefined,
  sharedAccountId: undefined,
  sharingEnded: true,
} as const satisfies Partial<Record<keyof Chat, unknown>>

/** Before somebody writes in a chat that is shared for another account. Answers the chat that they write in. */
export function keepFromOthers(set: SetState, get: GetState, chat: Chat): Chat {
  const { account, pushToast } = get()
  if (!account || !chat.sharedDocId || sharedDocOf(chat, account)) return chat
  const ownId = separateWhileSending(set, get, chat.id)
  set((state) => changeChat(state, ownId, sharingEnded))
  const text = `“${chat.title}” is shared with another account. This is your own copy now: nobody else gets what you write in it.`
  pushToast({ kind: "info", text })
  return get().chats[ownId] ?? chat
}
