import "../../chat/composer/composer.css"
import { ArrowUp, Mic } from "lucide-react"
import { useEffect, useRef, useState } from "react"
import { AttachmentChips } from "../../chat/composer/AttachmentChips.tsx"
import { ContextChips } from "../../chat/composer/ContextChips.tsx"
import { QueuedMessages } from "../../chat/composer/QueuedMessages.tsx"
import { useDictatedDraft } from "../../chat/composer/useDictatedDraft.ts"
import { useDraft } from "../../chat/composer/useDraft.ts"
import { useSend } from "../../chat/composer/useSend.ts"
import { useTakeBack } from "../../chat/composer/useTakeBack.ts"
import { isDictationAvailable } from "../../chat/index.ts"
import { cx, TextBox } from "../../kit/index.ts"
import { useSoftKeyboard } from "../../kit/softKeyboard.ts"
import { useAppStore } from "../../state/store.ts"
import { MobileIconButton } from "../kit/index.ts"

/** Send takes the place of Stop. A finger that was on its way there comes down within this time after the answer. */
const MEANT_FOR_STOP_MS = 300

/**
 * The message box of a phone: text and dictation. While the chat answers, it can only be stopped. What was attached or
 * put into the queue in a wider window is seen here, too, because it is sent.
 */
export function MobileComposer({ chatId }: { chatId: string }) {
  const box = useRef<HTMLTextAreaElement>(null)
  const draft = useDraft(chatId)
  const { dictation, edit, endDictation } = useDictatedDraft(draft)
  const { send } = useSend(chatId, draft, endDictation)
  const isAnswering = useAppStore((state) => state.streaming[chatId] === true)
  const keyboardIsUp = useSoftKeyboard()
  const [canDictate] = useState(isDictationAvailable)
  const takeBack = useTakeBack(chatId, box)
  const answeredAt = useRef(Number.NEGATIVE_INFINITY)
  useEffect(() => {
    if (!isAnswering) return
    return () => {
      answeredAt.current = performance.now()
    }
  }, [isAnswering])
  const sendNow = () => {
    if (useAppStore.getState().streaming[chatId]) return
    if (performance.now() - answeredAt.current < MEANT_FOR_STOP_MS) return
    send()
    box.current?.focus()
  }
  return (
    <footer className={cx("phone-composer", { "safe-bottom": !keyboardIsUp })} data-keep-free>
      <QueuedMessages chatId={chatId} onTakeBack={takeBack} />
      <ContextChips chatId={chatId} />
      <AttachmentChips chatId={chatId} />
      <div>
        <label className="field">
          <TextBox
            ref={box}
            rows={1}
            aria-label="Message"
            placeholder={placeholders[dictation.state] ?? "Message…"}
            value={draft.text}
            onChange={({ currentTarget }) => edit(currentTarget.value)}
          />
        </label>
        {!isAnswering && canDictate && (
          <MobileIconButton
            label={dictation.active ? "Stop dictating" : "Dictate a message"}
            tone={dictation.active ? "danger" : "plain"}
            pressed={dictation.active}
            onClick={dictation.toggle}
          >
            <Mic className="i i20" />
          </MobileIconButton>
        )}
        {isAnswering ? (
          <button
            type="button"
            className="phone-icon stop"
            aria-label="Stop"
            onClick={() => useAppStore.getState().stopStreaming(chatId)}
          >
            <i />
          </button>
        ) : (
          <MobileIconButton label="Send" tone="accent" disabled={!draft.text.trim()} onClick={sendNow}>
            <ArrowUp className="i i20" />
          </MobileIconButton>
        )}
      </div>
    </footer>
  )
}

const placeholders: Partial<Record<string, string>> = {
  starting: "Listening…",
  listening: "Listening…",
  transcribing: "Transcribing…",
}
