import { Unlink2 } from "lucide-react"
import { ConfirmDialog } from "../../kit/index.ts"
import { useAppStore } from "../../state/store.ts"

/** Asks before a chat leaves the chats that it is linked to. */
export function UnlinkMoveDialog() {
  const move = useAppStore((state) => state.pendingChatMove)
  const title = useAppStore((state) => (move ? (state.chats[move.chatId]?.title ?? "this chat") : ""))
  return (
    <ConfirmDialog
      open={move !== null}
      title="You are about to unlink a chat"
      message={
        <>
          Moving “<strong>{title}</strong>” out of its linked group will unlink it from the chat(s) it's connected to.
          The conversations stay, but they'll no longer be able to consult each other.
        </>
      }
      icon={<Unlink2 className="i" />}
      confirmLabel="Unlink & move"
      confirmVariant="warning"
      onConfirm={() => useAppStore.getState().confirmChatMove()}
      onClose={() => useAppStore.getState().cancelChatMove()}
    />
  )
}
