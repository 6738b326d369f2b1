import { keepListening } from "./keepListening.ts"

const LOOK_MS = 250
/** Whoever makes one entry after the other goes on in less. */
const PAUSE_MS = 1_500

interface TypedText {
  /** What the field held before. */
  readonly before: string
  /** What the reader has left there. Undefined while the page may still put it into shape. */
  left?: string | undefined
}

/** By the text fields in which the reader has typed. */
const typed = new Map<Element, TypedText>()
let timer = 0
let told: boolean | undefined

/** The page tells its viewer whether one of its text fields holds something typed, which a newer page would come without. */
export function tellTyped(): void {
  keepListening(() => {
    window.addEventListener("beforeinput", noteField, true)
    window.addEventListener("focusout", noteLeft, true)
  })
  tell(false)
}

/** Lists, boxes to tick and sliders have no such event. */
function noteField(event: Event): void {
  const [field] = event.composedPath()
  if (!event.isTrusted || !(field instanceof Element)) return
  if (!typed.has(field)) typed.set(field, { before: textOf(field) })
  lookAfter(0)
}

function noteLeft(event: Event): void {
  const text = typed.get(event.composedPath()[0] as Element) // others are no keys
  if (!text) return
  text.left = undefined
  lookAfter(0)
}

/** Another text than the reader has left is the page's own: it has taken the entry, or shows the next one. */
function look(): void {
  for (const [field, text] of typed) {
    const now = textOf(field)
    if (field.matches(":focus")) text.left = now
    text.left ??= now
    if (!field.isConnected || now === "" || now === text.before || now !== text.left) typed.delete(field)
  }
  if (typed.size > 0) {
    tell(true)
    lookAfter(LOOK_MS)
  } else {
    timer = window.setTimeout(tell, PAUSE_MS, false)
  }
}

function lookAfter(delayMs: number): void {
  clearTimeout(timer)
  timer = window.setTimeout(look, delayMs)
}

const textOf = (field: Element): string => ("value" in field ? String(field.value) : (field.textContent ?? ""))

function tell(isTyped: boolean): void {
  if (isTyped !== told) window.parent.postMessage({ pmr: "inspect", type: "typed", isTyped }, "*")
  told = isTyped
}
