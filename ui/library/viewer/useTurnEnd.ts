import { useEffect, useRef } from "react"
import { useAppStore } from "../../state/store.ts"

/** Calls back whenever an answer in the chat has ended. */
export function useTurnEnd(chatId: string | undefined, onEnd: () => void): void {
  const isAnswering = useAppStore((state) => chatId !== undefined && Boolean(state.streaming[chatId]))
  const wasAnswering = useRef(false)
  const latest = useRef(onEnd)
  useEffect(() => {
    latest.current = onEnd
  })
  useEffect(() => {
    if (wasAnswering.current && !isAnswering) latest.current()
    wasAnswering.current = isAnswering
  }, [isAnswering])
}
