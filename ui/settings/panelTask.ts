import { useState } from "react"
import { messageOf } from "../../common/failure.ts"
import type { HostResult } from "../../common/records/account.ts"

/** The operation that a panel runs at the moment, and the sentence of one that failed. */
export function usePanelTask<Name extends string = "work">() {
  const [running, setRunning] = useState<Name | null>(null)
  const [error, setError] = useState("")
  /** Answers whether the work was done. */
  const run = async (name: Name, work: () => Promise<void>): Promise<boolean> => {
    setRunning(name)
    setError("")
    try {
      await work()
      return true
    } catch (failure) {
      setError(messageOf(failure))
      return false
    } finally {
      setRunning(null)
    }
  }
  return { running, error, setError, run }
}

/** The host's answer when it has done what was asked; else fails with the host's sentence, or with this one. */
export function accepted<Answer extends HostResult>(
  answer: Answer | undefined,
  failure: string,
): Extract<Answer, { readonly ok: true }> {
  if (answer?.ok) return answer as Extract<Answer, { readonly ok: true }>
  throw new Error((answer?.ok === false && answer.error) || failure)
}
