/**
 * A mouse shows the buttons that wait for it before it can press them. The touch of a finger does both at once, so where
 * it makes a button appear, it presses nothing. Nor does a key that is still down from the press that brought the button
 * up. Answers how to end this.
 */
export function pressOnlySeen(): () => void {
  let seen: Element | null = null
  const ending = new AbortController()
  const options = { capture: true, signal: ending.signal }
  const noteSeen = ({ target }: PointerEvent) => {
    const button = buttonAt(target)
    seen = button?.checkVisibility({ opacityProperty: true }) ? button : null
  }
  const holdBack = (event: MouseEvent) => {
    // A key presses without touching.
    if (!(event instanceof PointerEvent) || event.pointerType !== "touch") return
    const button = buttonAt(event.target)
    if (!button || button === seen) return
    event.preventDefault()
    event.stopPropagation()
  }
  const pressOnce = (event: KeyboardEvent) => {
    if (event.repeat && event.key === "Enter" && buttonAt(event.target)) event.preventDefault()
  }
  window.addEventListener("keydown", pressOnce, options)
  window.addEventListener("pointerdown", noteSeen, options)
  window.addEventListener("click", holdBack, options)
  return () => ending.abort()
}

const buttonAt = (target: EventTarget | null) => (target instanceof Element ? target.closest("button, a") : null)
