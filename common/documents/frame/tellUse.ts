import { afterPage } from "./afterPage.ts"
import { keepListening } from "./keepListening.ts"

const CONTROLS = "button, input, select, textarea, label, summary, canvas"

/**
 * The page tells its viewer that the reader has done something in it, which a newer page would come without: they have
 * entered something, pressed a control, or the page has changed by another press or key.
 */
export function tellUse(): void {
  keepListening(() => {
    window.addEventListener("input", noteInput, true)
    window.addEventListener("click", notePress, true)
    window.addEventListener("keydown", noteKey, true)
  })
}

function noteInput({ isTrusted }: Event): void {
  if (isTrusted) tell("entered")
}

function notePress(event: MouseEvent): void {
  const { target, isTrusted } = event
  // While sections are picked, the page itself hears of no press.
  const isPicking = document.querySelector("style[data-pmr=cursor]") !== null
  if (!isTrusted || isPicking || !(target instanceof Element)) return
  const isControl = target.closest(CONTROLS) || getComputedStyle(target).cursor === "pointer"
  if (isControl && !target.closest("a[href]")) tell()
  else tellChange(event, () => false)
}

function noteKey(event: KeyboardEvent): void {
  const { key, ctrlKey, metaKey, altKey, isTrusted } = event
  // Those of the browser and the application, which are also prevented by it.
  const isOwn = ctrlKey || metaKey || altKey || /^(?:Tab|F\d+)$/.test(key)
  if (isTrusted && !isOwn) tellChange(event, () => event.defaultPrevented)
}

/** Tells of an event by which the page changes itself. One that only scrolls is none. */
function tellChange(event: Event, isTaken: () => boolean): void {
  let hasChanged = false
  const changes = new MutationObserver(() => {
    hasChanged = true
  })
  changes.observe(document, { subtree: true, childList: true, attributes: true, characterData: true })
  // A listener that stops the event may go on to change the page.
  const look = () => {
    if (hasChanged || changes.takeRecords().length > 0 || isTaken()) tell()
    changes.disconnect()
  }
  afterPage(event, () => queueMicrotask(look))
  setTimeout(() => changes.disconnect())
}

const tell = (type: "used" | "entered" = "used") => window.parent.postMessage({ pmr: "inspect", type }, "*")
