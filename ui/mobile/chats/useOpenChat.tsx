import { useCallback } from "react"
import { useAppStore } from "../../state/store.ts"
import { useMobileNav } from "../mobileNav.ts"
import { MobileChatScreen } from "./MobileChatScreen.tsx"

/** Makes a chat the active one and shows it over the current tab. */
export function useOpenChat(): (chatId: string) => void {
  const { push } = useMobileNav()
  return useCallback(
    (chatId) => {
      useAppStore.getState().selectChat(chatId)
      push(`chat:${chatId}`, <MobileChatScreen key={chatId} chatId={chatId} />)
    },
    [push],
  )
}
