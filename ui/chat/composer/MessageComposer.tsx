import "./composer.css"
import { ArrowUp, CornerDownRight, Undo2 } from "lucide-react"
import { useEffect, useLayoutEffect, useRef, useState } from "react"
import type { QueuedMessage } from "../../../common/records/chat.ts"
import { IconButton } from "../../shell/kit/index.ts"
import { useAppStore } from "../../state/store.ts"
import { isSendKey } from "./isSendKey.ts"

interface MessageComposerProps {
  chatId: string
  /** Called with the height of the whole box whenever it changes, in pixels. */
  onHeight?: (px: number) => void
}

const DRAFT_DELAY_MS = 350
const NOTHING_QUEUED: readonly QueuedMessage[] = []

/** The message box at the lower edge of a chat. */
export function MessageComposer({ chatId, onHeight }: MessageComposerProps) {
  return <Composer key={chatId} chatId={chatId} {...(onHeight && { onHeight })} />
}

function Composer({ chatId, onHeight }: MessageComposerProps) {
  const dock = useRef<HTMLDivElement>(null)
  const box = useRef<HTMLTextAreaElement>(null)
  const isAnswering = useAppStore((state) => state.streaming[chatId] === true)
  const queued = useAppStore((state) => state.queued[chatId] ?? NOTHING_QUEUED)
  const [text, setText] = useState(() => useAppStore.getState().drafts[chatId] ?? "")
  const latest = useRef(text)
  const timer = useRef<ReturnType<typeof setTimeout>>(undefined)
  const store = useAppStore.getState()

  useLayoutEffect(() => {
    const element = dock.current
    if (!element || !onHeight) return
    const report = () => onHeight(element.offsetHeight)
    report()
    const observer = new ResizeObserver(report)
    observer.observe(element)
    return () => observer.disconnect()
  }, [onHeight])

  useEffect(
    () => () => {
      clearTimeout(timer.current)
      useAppStore.getState().setChatDraft(chatId, latest.current)
    },
    [chatId],
  )

  const change = (next: string) => {
    setText(next)
    latest.current = next
    clearTimeout(timer.current)
    timer.current = setTimeout(() => store.setChatDraft(chatId, next), DRAFT_DELAY_MS)
  }

  const send = () => {
    const message = latest.current.trim()
    if (!message) return
    if (useAppStore.getState().streaming[chatId]) store.queueMessage(chatId, message)
    else store.sendMessage(message, chatId)
    change("")
    clearTimeout(timer.current)
    store.clearChatDraft(chatId)
    box.current?.focus()
  }

  const takeBack = (queuedId: string) => {
    const message = store.dequeueMessage(chatId, queuedId)
    if (message) change([message.text, latest.current].filter(Boolean).join("\n"))
  }

  return (
    <div ref={dock} className="dock">
      {queued.length > 0 && (
        <ul className="queue">
          {queued.map((message) => (
            <li key={message.id}>
              <CornerDownRight className="i i14" />
              <span className="cut">{message.text}</span>
              <IconButton title="Take back" className="small" onClick={() => takeBack(message.id)}>
                <Undo2 className="i i14" />
              </IconButton>
            </li>
          ))}
        </ul>
      )}
      <form
        className="composer"
        onSubmit={(event) => {
          event.preventDefault()
          send()
        }}
      >
        <textarea
          ref={box}
          className="draft growing"
          aria-label="Message"
          placeholder="Ask for anything, @ to mention, / for commands"
          value={text}
          onChange={(event) => change(event.target.value)}
          onKeyDown={(event) => {
            if (!isSendKey(event, useAppStore.getState().settings.sendOnEnter)) return
            event.preventDefault()
            send()
          }}
        />
        <div className="controls">
          <div>
            {isAnswering && (
              <button type="button" className="send stop" title="Stop" onClick={() => store.stopStreaming(chatId)}>
                <i />
              </button>
            )}
            <button type="submit" className="send" title="Send" disabled={!text.trim()}>
              <ArrowUp className="i" />
            </button>
          </div>
        </div>
      </form>
    </div>
  )
}
