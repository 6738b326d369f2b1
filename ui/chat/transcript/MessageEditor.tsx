import { useEffect, useRef, useState } from "react"
import { Button } from "../../shell/kit/index.ts"
import { useAppStore } from "../../state/store.ts"
import { isSendKey } from "../composer/isSendKey.ts"

interface MessageEditorProps {
  text: string
  onSend: (text: string) => void
  onCancel: () => void
}

/** Changes a message where it stands. The changed one goes on in a fork, and this chat stays as it is. */
export function MessageEditor({ text, onSend, onCancel }: MessageEditorProps) {
  const [draft, setDraft] = useState(text)
  const box = useRef<HTMLTextAreaElement>(null)
  useEffect(() => {
    box.current?.focus({ preventScroll: true })
    box.current?.setSelectionRange(text.length, text.length)
    box.current?.form?.scrollIntoView({ block: "nearest" })
  }, [text])
  const canSend = draft.trim() !== ""
  return (
    <form
      className="message-editor"
      onSubmit={(event) => {
        event.preventDefault()
        if (canSend) onSend(draft)
      }}
    >
      <textarea
        ref={box}
        className="growing"
        aria-label="Message"
        value={draft}
        onChange={(event) => setDraft(event.target.value)}
        onKeyDown={(event) => {
          if (event.key === "Escape" && !event.nativeEvent.isComposing) onCancel()
          if (!isSendKey(event, useAppStore.getState().settings.sendOnEnter)) return
          event.preventDefault()
          if (canSend) onSend(draft)
        }}
      />
      <footer>
        <Button variant="subtle" size="sm" onClick={onCancel}>
          Cancel
        </Button>
        <Button type="submit" size="sm" disabled={!canSend}>
          Send as a fork
        </Button>
      </footer>
    </form>
  )
}
