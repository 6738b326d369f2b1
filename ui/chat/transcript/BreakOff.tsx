import { Button, Notice } from "../../kit/index.ts"
import { useAppStore } from "../../state/store.ts"

/** Why an answer broke off, and the way on. */
export function BreakOff({ chatId, messageId, reason }: { chatId: string; messageId: string; reason: string }) {
  return (
    <Notice
      kind="bad"
      isOld
      action={
        <Button variant="ghost" size="sm" onClick={() => useAppStore.getState().retryMessage(chatId, messageId)}>
          Try again
        </Button>
      }
    >
      {reason}
    </Notice>
  )
}
