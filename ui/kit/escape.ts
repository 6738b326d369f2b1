import { useEffect, useRef } from "react"

interface Waiting {
  readonly escape: { readonly current: () => void }
  readonly alsoInText: boolean
}

const waiting: Waiting[] = []

/**
 * Calls back on Escape while `active`. Of several open things, one press closes only what was opened last. Views that
 * hold text fields of other areas leave the key to those: `alsoInText` is then false.
 */
export function useEscape(active: boolean, onEscape: () => void, { alsoInText = true } = {}): void {
  const latest = useRef(onEscape)
  useEffect(() => {
    latest.current = onEscape
  })
  useEffect(() => {
    if (!active) return
    const own: Waiting = { escape: latest, alsoInText }
    if (waiting.length === 0) window.addEventListener("keydown", closeTopmost, true)
    waiting.push(own)
    return () => {
      waiting.splice(waiting.indexOf(own), 1)
      if (waiting.length === 0) window.removeEventListener("keydown", closeTopmost, true)
    }
  }, [active, alsoInText])
}

function closeTopmost(event: KeyboardEvent): void {
  // Escape also ends the input of composed characters, and then it means nothing else.
  if (event.key !== "Escape" || event.isComposing) return
  const topmost = waiting.at(-1)
  if (!topmost?.alsoInText && isText(event.target)) return
  event.preventDefault()
  event.stopPropagation()
  topmost?.escape.current()
}

const isText = (target: EventTarget | null) =>
  target instanceof Element && target.closest("input, textarea, [contenteditable]") !== null
