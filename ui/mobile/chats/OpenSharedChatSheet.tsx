import { useState } from "react"
import { Notice } from "../../kit/index.ts"
import { useAppStore } from "../../state/store.ts"
import { BottomSheet, MobileButton } from "../kit/index.ts"
import { LinkField } from "../LinkField.tsx"

interface OpenSharedChatSheetProps {
  open: boolean
  onClose: () => void
  onOpened: (chatId: string) => void
}

export function OpenSharedChatSheet({ open, ...rest }: OpenSharedChatSheetProps) {
  return (
    <BottomSheet open={open} onClose={rest.onClose} title="Open a shared chat">
      <OpenSharedChatForm {...rest} />
    </BottomSheet>
  )
}

function OpenSharedChatForm({ onClose, onOpened }: Omit<OpenSharedChatSheetProps, "open">) {
  const [link, setLink] = useState("")
  const [isBusy, setIsBusy] = useState(false)
  const [answer, setAnswer] = useState<{ readonly kind: "bad" | "ok"; readonly text: string } | null>(null)
  const open = async () => {
    if (isBusy || !link.trim()) return
    setIsBusy(true)
    setAnswer(null)
    const redeemed = await useAppStore.getState().redeemSharedChat(link)
    setIsBusy(false)
    if (!redeemed.ok) {
      setAnswer({ kind: "bad", text: redeemed.error || "That link didn’t work." })
      return
    }
    setLink("")
    if (redeemed.chatId) {
      onClose()
      onOpened(redeemed.chatId)
    } else {
      const text = `You're in — “${redeemed.title}” is syncing and will appear in the list in a moment.`
      setAnswer({ kind: "ok", text })
    }
  }
  return (
    <div className="sheet-form">
      <p>Paste the link or code someone sent you. The conversation joins your list and stays in sync with theirs.</p>
      <LinkField value={link} onChange={setLink} onEnter={() => void open()} />
      {answer && <Notice kind={answer.kind}>{answer.text}</Notice>}
      <MobileButton disabled={!link.trim()} busy={isBusy} onClick={() => void open()}>
        Open
      </MobileButton>
    </div>
  )
}
