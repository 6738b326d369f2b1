import { useAppStore } from "../../state/store.ts"

export function openChat(chatId: string): void {
  const { selectChat, setNav } = useAppStore.getState()
  selectChat(chatId)
  setNav("sessions")
}
