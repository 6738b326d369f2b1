import { keepListening } from "./keepListening.ts"

const LOOK_MS = 1_000
const CONTROLS = "button, input, select, textarea, label, summary, canvas"

/** What the reader has typed into. */
const typed = new Set<Element>()
let timer: number | undefined

/**
 * The page tells its viewer what a newer page would come without: from when to when something that the reader has typed
 * stands in it, and that they have pressed one of its controls.
 */
export function tellUse(): void {
  keepListening(() => {
    window.addEventListener("input", noteInput, true)
    window.addEventListener("click", notePress, true)
  })
}

function notePress({ target, isTrusted }: Event): void {
  // While sections are picked, the page itself hears of no press.
  const isPicking = document.querySelector("style[data-pmr=cursor]") !== null
  if (!isTrusted || isPicking || !(target instanceof Element) || target.closest("a[href]")) return
  if (target.closest(CONTROLS) || getComputedStyle(target).cursor === "pointer") tell({ type: "pressed" })
}

function noteInput({ target, isTrusted }: Event): void {
  if (!isTrusted || !(target instanceof Element)) return
  tell({ type: "pressed" })
  typed.add(target)
  if (timer !== undefined || !hasWords()) return
  tell({ type: "writing", on: true })
  let looks = 0
  timer = window.setInterval(() => {
    looks = hasWords() ? 0 : looks + 1
    // A page may clear its field for a moment, and draw it anew with the words.
    if (looks < 2) return
    clearInterval(timer)
    timer = undefined
    typed.clear()
    tell({ type: "writing", on: false })
  }, LOOK_MS)
}

const tell = (message: object) => window.parent.postMessage({ pmr: "inspect", ...message }, "*")

const hasWords = () => [...typed].some((field) => field.isConnected && wordsIn(field))

function wordsIn(field: Element): string | null {
  // A tick or a choice is no text, but done at once.
  if (field instanceof HTMLInputElement)
    return /^(?:checkbox|radio|range|color|file)$/.test(field.type) ? "" : field.value
  return field instanceof HTMLTextAreaElement
    ? field.value
    : field instanceof HTMLSelectElement
      ? ""
      : field.textContent
}
