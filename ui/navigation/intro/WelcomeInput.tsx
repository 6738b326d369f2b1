import { ArrowUp } from "lucide-react"
import { type KeyboardEvent, useEffect, useRef, useState } from "react"
import { TextBox } from "../../kit/index.ts"

const WELCOME_PLACEHOLDERS = [
  "A color, a mood, a thing you love the look of…",
  "Your name — or whatever you like being called…",
  "What you do — be specific…",
]

/** A screen reader is told only where the focus is in the end, so it stays a moment where it was before. */
const FOCUS_MS = 100

interface WelcomeInputProps {
  step: number
  isBusy: boolean
  onSend: (text: string) => void
}

export function WelcomeInput({ step, isBusy, onSend }: WelcomeInputProps) {
  const [text, setText] = useState("")
  const box = useRef<HTMLTextAreaElement>(null)
  useEffect(() => {
    if (isBusy) return
    const timer = setTimeout(() => box.current?.focus(), FOCUS_MS)
    return () => clearTimeout(timer)
  }, [isBusy])
  const send = () => {
    if (!text.trim()) return
    onSend(text)
    setText("")
  }
  const onKeyDown = (event: KeyboardEvent) => {
    if (event.key !== "Enter" || event.shiftKey || event.nativeEvent.isComposing) return
    event.preventDefault()
    send()
  }
  return (
    <div className="welcome-input">
      <TextBox
        ref={box}
        rows={1}
        aria-label="Your answer"
        placeholder={WELCOME_PLACEHOLDERS[step] ?? "Say anything…"}
        disabled={isBusy}
        value={text}
        onChange={({ currentTarget }) => setText(currentTarget.value)}
        onKeyDown={onKeyDown}
      />
      <button type="button" className="send" aria-label="Send" disabled={isBusy || !text.trim()} onClick={send}>
        <ArrowUp className="i" />
      </button>
    </div>
  )
}
