import { type KeyboardEvent, useLayoutEffect, useRef } from "react"

interface RenameBoxProps {
  value: string
  /** For screen readers. */
  label: string
  /** The typed text, or null when the user gave up. */
  onDone: (text: string | null) => void
}

/** Edits a name in its place. Enter and leaving the box keep the text, Escape does not. */
export function RenameBox({ value, label, onDone }: RenameBoxProps) {
  const input = useRef<HTMLInputElement>(null)
  const isDone = useRef(false)
  useLayoutEffect(() => input.current?.select(), [])

  const finish = (text: string | null) => {
    // Taking the box away makes it lose the focus, which must not count as a second answer.
    if (isDone.current) return
    isDone.current = true
    onDone(text)
  }
  const onKeyDown = (event: KeyboardEvent<HTMLInputElement>) => {
    if (event.nativeEvent.isComposing || (event.key !== "Enter" && event.key !== "Escape")) return
    event.stopPropagation()
    event.preventDefault()
    finish(event.key === "Enter" ? event.currentTarget.value : null)
    event.currentTarget.closest<HTMLElement>("[tabindex]")?.focus()
  }

  return (
    <input
      ref={input}
      className="rename"
      defaultValue={value}
      aria-label={label}
      onKeyDown={onKeyDown}
      onBlur={(event) => finish(event.currentTarget.value)}
      onClick={(event) => event.stopPropagation()}
      onDoubleClick={(event) => event.stopPropagation()}
    />
  )
}
