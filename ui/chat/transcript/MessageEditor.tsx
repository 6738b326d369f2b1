import { type ReactNode, useEffect, useRef } from "react"
import { Button, TextBox } from "../../kit/index.ts"
import { useAppStore } from "../../state/store.ts"
import { isSendKey } from "../composer/isSendKey.ts"

interface MessageEditorProps {
  draft: string
  /** False when it only comes back into view. */
  takesFocus: boolean
  onChange: (draft: string) => void
  onSend: (text: string) => void
  onCancel: () => void
  /** False in a docked chat, where it is sent as the next message. */
  forks: boolean
  /** What is sent along with the text. */
  children: ReactNode
}

/** Changes a message where it stands. The changed one goes on in a fork, and this chat stays as it is. */
export function MessageEditor({ draft, takesFocus, onChange, onSend, onCancel, forks, children }: MessageEditorProps) {
  const box = useRef<HTMLTextAreaElement>(null)
  useEffect(() => {
    const field = box.current
    if (!field || !takesFocus) return
    field.focus({ preventScroll: true })
    field.setSelectionRange(field.value.length, field.value.length)
    field.form?.scrollIntoView({ block: "nearest" })
  }, [takesFocus])
  const canSend = draft.trim() !== ""
  return (
    <form
      className="message-editor"
      onSubmit={(event) => {
        event.preventDefault()
        if (canSend) onSend(draft)
      }}
    >
      <TextBox
        ref={box}
        className="growing"
        aria-label="Message"
        value={draft}
        onChange={(event) => onChange(event.target.value)}
        onKeyDown={(event) => {
          if (event.key === "Escape" && !event.nativeEvent.isComposing) onCancel()
          if (!isSendKey(event, useAppStore.getState().settings.sendOnEnter)) return
          event.preventDefault()
          if (canSend) onSend(draft)
        }}
      />
      {children}
      <footer>
        <Button variant="subtle" size="sm" onClick={onCancel}>
          Cancel
        </Button>
        <Button type="submit" size="sm" disabled={!canSend}>
          {forks ? "Send as a fork" : "Send"}
        </Button>
      </footer>
    </form>
  )
}
