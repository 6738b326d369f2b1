import { useEffect, useRef } from "react"

const waiting: { readonly current: () => void }[] = []

/** Calls back on Escape while `active`. Of several open things, one press closes only what was opened last. */
export function useEscape(active: boolean, onEscape: () => void): void {
  const latest = useRef(onEscape)
  useEffect(() => {
    latest.current = onEscape
  })
  useEffect(() => {
    if (!active) return
    if (waiting.length === 0) window.addEventListener("keydown", closeTopmost, true)
    waiting.push(latest)
    return () => {
      waiting.splice(waiting.indexOf(latest), 1)
      if (waiting.length === 0) window.removeEventListener("keydown", closeTopmost, true)
    }
  }, [active])
}

function closeTopmost(event: KeyboardEvent): void {
  // Escape also ends the input of composed characters, and then it means nothing else.
  if (event.key !== "Escape" || event.isComposing) return
  event.preventDefault()
  event.stopPropagation()
  waiting.at(-1)?.current()
}
