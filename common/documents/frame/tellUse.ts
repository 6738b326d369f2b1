import { keepListening } from "./keepListening.ts"

const LOOK_MS = 1_000

/** What the reader has typed into. */
const typed = new Set<Element>()
let timer: number | undefined

/**
 * The page tells its viewer from when to when the reader writes in it, since a newer page would come without that: as
 * long as they are in a field, and something that they have typed stands in one.
 */
export function tellWriting(): void {
  keepListening(() => window.addEventListener("input", begin, true))
}

function begin(event: Event): void {
  const { target } = event
  // Other kinds of input, such as a tick, are done at once.
  if (!event.isTrusted || !(event instanceof InputEvent) || !(target instanceof Element)) return
  typed.add(target)
  if (timer !== undefined) return
  tell(true)
  let looks = 0
  timer = window.setInterval(() => {
    looks = isWriting() ? 0 : looks + 1
    // Whoever leaves the field for a button has not pressed it yet.
    if (looks < 2) return
    clearInterval(timer)
    timer = undefined
    typed.clear()
    tell(false)
  }, LOOK_MS)
}

const tell = (on: boolean) => window.parent.postMessage({ pmr: "inspect", type: "writing", on }, "*")

const isWriting = () =>
  document.activeElement?.matches("input, textarea, select, [contenteditable]") === true &&
  [...typed].some((field) => field.isConnected && ("value" in field ? field.value : field.textContent))
