import { useEffect, useState } from "react"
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
