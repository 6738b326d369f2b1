import * as Y from "yjs"
import { isRecord, listOf, parseJson } from "../common/json.ts"
import { SHARED_CHAT_ARRAY } from "../common/sharedText.ts"
import type { Account } from "./accounts.ts"
import { refuse } from "./refusals.ts"
import { applyAll, load } from "./sharedState.ts"

// In a shared chat everybody speaks for themselves: what stands under somebody's name, that account has sent.

type Speaker = Pick<Account, "id" | "email">

const foreignWords = "Only its author can write or change a message of a shared chat."

/** Refuses updates of a shared chat by which an account says, changes or removes what somebody else says there. */
export function refuseForeignWords(stored: readonly Uint8Array[], updates: readonly Uint8Array[], me: Speaker): void {
  const chat = load(stored)
  const items = chat.getArray<unknown>(SHARED_CHAT_ARRAY)
  const known = new Set(items)
  const foreign = new Set([...known].filter((item) => !isOwnItem(item, me)))
  const foreignIds = new Set([...foreign].map(idOf))
  const changed = new Set<unknown>()
  chat.on("afterTransaction", (transaction: Y.Transaction) => {
    for (const type of transaction.changed.keys()) changed.add(type)
  })
  const wasWhole = isWhole(chat)
  applyAll(chat, updates)

  const now = new Set(items)
  const isAllowed = (item: unknown) =>
    known.has(item)
      ? !changed.has(item) || (!foreign.has(item) && isOwnItem(item, me))
      : isOwnItem(item, me) && !foreignIds.has(idOf(item))
  const isAllThere = [...foreign].every((item) => now.has(item))
  // What waits for somebody else's next words would come in with them, as theirs.
  if (!isAllThere || ![...now].every(isAllowed) || (wasWhole && !isWhole(chat))) refuse(403, foreignWords)
}

/** The same for the messages with which an account publishes a chat. */
export function refuseForeignItems(content: string, me: Speaker): void {
  const isOwn = (item: unknown) => isRecord(item) && isSignedBy(me, (field) => item[field])
  if (!listOf(parseJson(content)).every(isOwn)) refuse(403, foreignWords)
}

/** Accounts have no other name than their address, which is what others see above the message. */
const isSignedBy = ({ id, email }: Speaker, read: (field: string) => unknown): boolean =>
  read("authorId") === id && read("authorEmail") === email && read("authorName") === email

const isWhole = ({ store }: Y.Doc): boolean => store.pendingStructs === null && store.pendingDs === null

const idOf = (item: unknown): unknown => (item instanceof Y.Map ? item.get("id") : undefined)

function isOwnItem(item: unknown, me: Speaker): boolean {
  if (!(item instanceof Y.Map) || !isSignedBy(me, (field) => item.get(field))) return false
  // What lies deeper could be changed by others unseen.
  return ![...item.values()].some((value) => value instanceof Y.AbstractType)
}
