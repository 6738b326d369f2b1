import { useRef } from "react"
import { chatSignature } from "./chatSignature.ts"
import { type AppStore, useAppStore } from "./store.ts"

/**
 * The chats by id, for views that list them. Such a view is drawn again when a chat comes, goes or changes in what a
 * list shows of it, but not for every piece of an answer. What the messages hold may be older than in the store.
 */
export function useChatsShallow(): AppStore["chats"] {
  const kept = useRef<AppStore["chats"]>({})
  return useAppStore(({ chats }) => {
    if (chats !== kept.current && !looksAlike(kept.current, chats)) kept.current = chats
    return kept.current
  })
}

function looksAlike(before: AppStore["chats"], now: AppStore["chats"]): boolean {
  const ids = Object.keys(now)
  const idsBefore = Object.keys(before)
  return (
    ids.length === idsBefore.length &&
    ids.every((id, i) => {
      if (id !== idsBefore[i]) return false
      const [chat, chatBefore] = [now[id]!, before[id]!]
      return chat === chatBefore || chatSignature(chat) === chatSignature(chatBefore)
    })
  )
}
