import { type ReactNode, useCallback, useRef, useState } from "react"
import { ConfirmDialog } from "./ConfirmDialog.tsx"

interface Question {
  readonly title: string
  readonly message: string
  readonly confirmLabel: string
  /** Unless it is said otherwise, the action takes something away. */
  readonly danger?: boolean
  /** May ask the next question. */
  readonly onConfirm: () => void
}

export type Ask = (question: Question) => void

/** A dialog for actions that want a yes first. Draw it once. */
export function useConfirmation(): readonly [dialog: ReactNode, ask: Ask] {
  const [question, setQuestion] = useState<Question | null>(null)
  const [isOpen, setIsOpen] = useState(false)
  const latest = useRef<Question>(null)
  const ask = useCallback<Ask>((next) => {
    latest.current = next
    setQuestion(next)
    setIsOpen(true)
  }, [])
  const close = () => {
    if (latest.current === question) setIsOpen(false)
  }
  // The question stays while the dialog fades out.
  const dialog = question && <ConfirmDialog danger {...question} open={isOpen} onClose={close} />
  return [dialog, ask]
}
