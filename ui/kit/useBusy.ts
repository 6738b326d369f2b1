import { useRef, useState } from "react"

/** People double-click buttons, too. */
export const DOUBLE_CLICK_MS = 300

/** Runs one thing at a time: a press while it runs does nothing, nor does the second one of a double click. */
export function useBusy(run: () => Promise<unknown>): readonly [isBusy: boolean, start: () => void] {
  const [isBusy, setIsBusy] = useState(false)
  const startedAt = useRef(Number.NEGATIVE_INFINITY)
  const start = () => {
    // When it was pressed: a busy page hears of it later.
    const { timeStamp } = window.event ?? new Event("call")
    if (isBusy || timeStamp - startedAt.current < DOUBLE_CLICK_MS) return
    startedAt.current = timeStamp
    setIsBusy(true)
    void run().finally(() => setIsBusy(false))
  }
  return [isBusy, start]
}
