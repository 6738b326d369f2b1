import { useState } from "react"

/** Runs one thing at a time: a press while it runs does nothing. */
export function useBusy(run: () => Promise<unknown>): readonly [isBusy: boolean, start: () => void] {
  const [isBusy, setIsBusy] = useState(false)
  const start = () => {
    if (isBusy) return
    setIsBusy(true)
    void run().finally(() => setIsBusy(false))
  }
  return [isBusy, start]
}
