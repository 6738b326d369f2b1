import { isButton, namesOf, parentOf, readableValue, shortened, TEXT_FIELDS } from "./elements.ts"

/** What is to be read on a control, and in the row of a list or table that it stands in. */

const BUTTONS = "button, [role=button], [type=button], [type=submit]"
const BAR_BUTTONS = "[role^=menuitem], :is(a, div, span):is([class*=btn i], [class*=button i])"
/** What stands in them was typed or chosen there. */
const HOLDERS = `${TEXT_FIELDS}, select, [role=combobox]`
const ROWS = "tr, li, article, [role=row], [role=listitem]"
const MAX_TEXTS = 20

/**
 * Outwards until there is something to read, and on until another one stands in the same way in what is beside it. What
 * holds several of them is nobody's row.
 */
export function rowAround(element: Element, alike: readonly Element[]): Element {
  let box = element
  for (let next = parentOf(box); next && !alike.some((other) => box.contains(other)); next = parentOf(box)) {
    const way = wayTo(element, next)
    if (alike.some((other) => wayTo(other, next!) === way) && textsIn(box).size > 0) return box
    box = next
  }
  const row = element.matches(BUTTONS) ? element.closest(ROWS) : null
  return row && readTexts(row, false).size > 0 ? row : element
}

/** What a button is about that stands in no row: the words in the nearest box that has any beside those of buttons. */
export const matterOf = (element: Element, known = new Map<Element, string>()): string =>
  isButton(element) ? wordsAround(element, known) : ""

/** Each box is read only once: a hundred buttons may stand beside a large drawing. */
function wordsAround(element: Element, known: Map<Element, string>): string {
  const box = parentOf(element)
  // What lies below a bar of buttons is not about them.
  if (!box || box === document.body || element.matches("header, nav")) return ""
  if (!known.has(box)) {
    const texts = [...readTexts(box, false)].flatMap(([text, holder]) => (tellsOf(box, holder) ? text : []))
    known.set(box, texts.some(lettersOf) ? shortened(texts.join(" "), 100) : wordsAround(box, known))
  }
  return known.get(box)!
}

/** What can't be seen may be about somebody else, and the other buttons of a bar are about nobody. */
function tellsOf(box: Element, holder: Element): boolean {
  const button = holder.closest(BAR_BUTTONS)
  const isOnButton = button !== null && button !== box && box.contains(button)
  return !isOnButton && holder.checkVisibility({ opacityProperty: true, visibilityProperty: true })
}

/** From the box inwards; null where the element is not in it. */
function wayTo(element: Element, box: Element): string | null {
  const around = parentOf(element)
  const before = around && (around === box ? "" : wayTo(around, box))
  return before === null ? null : `${before} ${element.tagName}.${element.classList[0]}`
}

/** A bare number counts only where it is all that the control shows. */
export function ownTexts(element: Element): readonly string[] {
  const held = element.matches(HOLDERS) ? "" : readableValue(element)
  const texts = [...textsIn(element).keys(), ...[held, ...namesOf(element)].map(tidy).filter(Boolean)]
  const words = texts.filter(lettersOf)
  return words.length > 0 || element.querySelector("svg, img, i") ? words : texts
}

/**
 * The first texts of the box with what they stand in, without those of buttons: some only appear under the mouse. But
 * many a row is a button itself, with others in or beside it, and has nothing else to read.
 */
export function textsIn(box: Element): ReadonlyMap<string, Element> {
  const texts = readTexts(box, false)
  const isAllButtons = texts.size === 0 && box.matches(ROWS) && box.querySelectorAll(BUTTONS).length > 1
  return isAllButtons ? readTexts(box, true) : texts
}

function readTexts(box: Element, withButtons: boolean): ReadonlyMap<string, Element> {
  const texts = new Map<string, Element>()
  const add = (node: Node) => {
    if (texts.size >= MAX_TEXTS) return
    if (node instanceof HTMLImageElement && node.alt) texts.set(tidy(node.alt), node)
    if (node instanceof Text && /[\p{L}\p{N}]/u.test(node.data)) texts.set(tidy(node.data), node.parentElement ?? box)
    if (!(node instanceof Element) || node.matches(`${HOLDERS}, script, style`)) return
    if (!withButtons && node !== box && node.matches(BUTTONS)) return
    const parts = node instanceof HTMLSlotElement ? node.assignedNodes() : (node.shadowRoot ?? node).childNodes
    for (const part of parts) add(part)
  }
  add(box)
  return texts
}

export const tidy = (text: string) => text.replace(/\s+/g, " ").trim()

/** Figures go on counting, and signs come and go. */
const lettersOf = (text: string) =>
  (text.replace(/\d+\p{L}{1,2}\b/gu, " ").match(/\p{L}+/gu) ?? []).map((word) => word.replace(/s$/, "")).join(" ")

/** "Order 2" is a name with its figure, "2 new" is none. */
export const namesIn = (text: string) => [lettersOf(text), /^\D*\p{L}/u.test(text) ? text : ""].filter(Boolean)

export const nameOf = (text: string) => lettersOf(text) || text

export const formsOf = (texts: readonly string[]): ReadonlySet<string> =>
  new Set(texts.flatMap((text) => [text, lettersOf(text)]))
