import { SquarePen } from "lucide-react"
import type { SavedKeyGroupListing } from "../../../common/records/credentials.ts"
import { Button } from "../../kit/index.ts"
import { DEFAULT_MODEL_ID } from "../../state/defaultModel.ts"
import { useAppStore } from "../../state/store.ts"
import { firstModel } from "./firstModel.ts"

/** From a key that has just been saved to the first question in one step. */
export function StartChatButton({ account }: { account: SavedKeyGroupListing }) {
  const start = async () => {
    await useAppStore.getState().refreshServerOffers()
    const { activeChatId, byoModels, chats, createChat, setChatModel, setNav, standIns } = useAppStore.getState()
    const isEmpty = chats[activeChatId]?.messages.length === 0
    const chatId = isEmpty ? activeChatId : createChat()
    // Auto chooses among the models of one key: a router's, which runs them all, or the first one's.
    const isAutos = account.provider === "openrouter" || standIns?.group === account.id
    const model = isAutos ? undefined : firstModel(byoModels.filter(({ byo }) => byo?.group === account.id))
    setChatModel(chatId, model?.id ?? DEFAULT_MODEL_ID)
    setNav("sessions")
  }
  return (
    <Button size="sm" onClick={() => void start()}>
      <SquarePen className="i i14" /> Start a chat
    </Button>
  )
}
