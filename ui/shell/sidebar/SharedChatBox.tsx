import { Link } from "lucide-react"
import { type FormEvent, useEffect, useRef, useState } from "react"
import { Button, isEnter, Spinner } from "../../kit/index.ts"
import { useAppStore } from "../../state/store.ts"

/** Takes a link or a code. What was typed stays when the box is closed without an answer. */
export function SharedChatBox({ open, onClose }: { open: boolean; onClose: () => void }) {
  const input = useRef<HTMLInputElement>(null)
  const [text, setText] = useState("")
  const [isBusy, setIsBusy] = useState(false)
  const [error, setError] = useState("")
  useEffect(() => {
    if (open) input.current?.focus()
  }, [open])
  if (!open) return null

  const submit = async (event: FormEvent) => {
    event.preventDefault()
    if (isBusy) return
    setIsBusy(true)
    setError("")
    const { redeemSharedChat, pushToast } = useAppStore.getState()
    const answer = await redeemSharedChat(text)
    setIsBusy(false)
    if (!answer.ok) {
      setError(answer.error || "That link did not work.")
      return
    }
    setText("")
    onClose()
    if (answer.chatId) return
    pushToast({ kind: "success", text: `You're in “${answer.title}”. It'll appear here in a moment.` })
  }

  return (
    <form className="shared-box" onSubmit={submit}>
      <label className="field small">
        <input
          ref={input}
          value={text}
          placeholder="Paste a chat link or code…"
          aria-label="Chat link or code"
          onChange={(event) => setText(event.target.value)}
          onKeyDown={(event) => {
            if (isEnter(event)) void submit(event)
            if (event.key !== "Escape") return
            setError("")
            onClose()
          }}
        />
      </label>
      <Button type="submit" disabled={isBusy || !text.trim()}>
        {isBusy ? <Spinner /> : <Link className="i i14" />} Open
      </Button>
      {error ? (
        <small className="error" role="alert">
          {error}
        </small>
      ) : (
        <small>It joins your Sessions with its full history. Nothing to accept.</small>
      )}
    </form>
  )
}
