import { type ReactNode, useCallback, useState } from "react"
import { ConfirmDialog } from "../shell/kit/index.ts"

export interface Question {
  readonly title: string
  readonly message: string
  readonly confirmLabel: string
  readonly onConfirm: () => void
}

export type Ask = (question: Question) => void

/** A dialog for actions that take something away. Draw it once. */
export function useConfirmation(): readonly [dialog: ReactNode, ask: Ask] {
  const [question, setQuestion] = useState<Question | null>(null)
  const [isOpen, setIsOpen] = useState(false)
  const ask = useCallback<Ask>((next) => {
    setQuestion(next)
    setIsOpen(true)
  }, [])
  // The question stays while the dialog fades out.
  const dialog = question && <ConfirmDialog {...question} danger open={isOpen} onClose={() => setIsOpen(false)} />
  return [dialog, ask]
}
