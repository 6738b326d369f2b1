import { SquarePen } from "lucide-react"
import type { SavedKeyGroupListing } from "../../../common/records/credentials.ts"
import { Button } from "../../kit/index.ts"
import { DEFAULT_MODEL_ID } from "../../state/defaultModel.ts"
import { useAppStore } from "../../state/store.ts"
import { firstModel } from "./firstModel.ts"

/** From a key that has just been saved to the first question in one step. */
export function StartChatButton({ account }: { account: SavedKeyGroupListing }) {
  const start = () => {
    const { activeChatId, byoModels, chats, createChat, setChatModel, setNav } = useAppStore.getState()
    const isEmpty = chats[activeChatId]?.messages.length === 0
    const chatId = isEmpty ? activeChatId : createChat()
    // A router's key also runs every model that the menu offers first, and Auto chooses among them.
    const isRouter = account.provider === "openrouter"
    const model = isRouter ? undefined : firstModel(byoModels.filter(({ byo }) => byo?.group === account.id))
    setChatModel(chatId, model?.id ?? DEFAULT_MODEL_ID)
    setNav("sessions")
  }
  return (
    <Button size="sm" onClick={start}>
      <SquarePen className="i i14" /> Start a chat
    </Button>
  )
}
