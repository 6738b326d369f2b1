import { useEffect, useRef, useState } from "react"
import { useAppStore } from "../../state/store.ts"

/** The document's own chat, which is made when it is first needed. */
export function useDocumentChat(docId: string): string | undefined {
  const [chat, setChat] = useState<{ readonly docId: string; readonly chatId: string }>()
  useEffect(() => {
    let isOld = false
    void useAppStore
      .getState()
      .ensureLibraryChat(docId)
      .then((chatId) => !isOld && setChat({ docId, chatId }))
    return () => {
      isOld = true
    }
  }, [docId])
  return chat?.docId === docId ? chat.chatId : undefined
}

/** Calls back whenever an answer in the chat has ended. */
export function useTurnEnd(chatId: string | undefined, onEnd: () => void): void {
  const isAnswering = useAppStore((state) => chatId !== undefined && Boolean(state.streaming[chatId]))
  const wasAnswering = useRef(false)
  const latest = useRef(onEnd)
  useEffect(() => {
    latest.current = onEnd
  })
  useEffect(() => {
    if (wasAnswering.current && !isAnswering) latest.current()
    wasAnswering.current = isAnswering
  }, [isAnswering])
}
