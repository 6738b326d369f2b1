import {
  faceOf,
  globals,
  NotFound,
  namesOf,
  parentOf,
  readableValue,
  shortened,
  shownText,
  TEXT_FIELDS,
} from "./elements.ts"
import { controlsInView } from "./places.ts"

/**
 * How a control is known again. Lists keep their elements and change the words in them, so that an element may mean
 * somebody else by the time of the press. It is the same as long as it keeps something of what it says itself, and its
 * row something that told it from the others. But where another row has as much of that by now, the list has moved.
 */
export interface Known {
  readonly element: Element
  /** Where it was to be seen. */
  readonly place: DOMRect
  /** What it says itself. */
  own: readonly string[]
  /** What is around it, with what is to be read there beside the buttons. */
  readonly row: Element
  readonly texts: readonly string[]
  /** Those that no other row has, such as a name. */
  telling: readonly string[]
}

const BUTTONS = "button, [role=button], [type=button], [type=submit]"
/** What stands in them was typed or chosen there. */
const HOLDERS = `${TEXT_FIELDS}, select, [role=combobox]`
const ROWS = "tr, li, article, [role=row], [role=listitem]"
const MAX_TEXTS = 20

/** The elements in the order of the page; answers them in the same order. No row gets wider than it was before. */
export function know(elements: readonly Element[], before: readonly Known[] = []): readonly Known[] {
  const rowsBefore = new Map(before.map(({ element, row }) => [element, row]))
  const owns = elements.map(ownTexts)
  const names = owns.map((own, n) => own.map(nameOf).join(" ") || elements[n]!.innerHTML)
  const rows = elements.map((element, n) => {
    const beside = [names.slice(0, n).lastIndexOf(names[n]!), names.indexOf(names[n]!, n + 1)]
    const alike = beside.flatMap((other) => elements[other] ?? [])
    return rowAround(element, alike, rowsBefore.get(element))
  })
  const texts = new Map(rows.map((row) => [row, textsIn(row)]))
  const holders = new Map<string, Element[]>()
  for (const [row, held] of texts) {
    for (const form of formsOf(held)) holders.set(form, [...(holders.get(form) ?? []), row])
  }
  return elements.map((element, n) => {
    const [row, own] = [rows[n]!, owns[n]!]
    const held = row === element ? own : texts.get(row)!
    const isOnlyHere = (form: string) => (holders.get(form) ?? []).every((other) => areNested(other, row))
    const words = held.flatMap((text) => namesIn(text).find(isOnlyHere) ?? [])
    const telling = words.length > 0 ? words : held.filter(isOnlyHere)
    return { element, place: faceOf(element).getBoundingClientRect(), own, row, texts: held, telling }
  })
}

const areNested = (one: Element, other: Element) => one.contains(other) || other.contains(one)

/** Outwards until there is something to read, and on until another one stands in the same way in what is beside it. */
function rowAround(element: Element, alike: readonly Element[], widest?: Element): Element {
  let box = element
  for (let next = parentOf(box); next && box !== widest; next = parentOf(box)) {
    const way = wayTo(element, next)
    if (alike.some((other) => wayTo(other, next!) === way) && textsIn(box).length > 0) return box
    box = next
  }
  return widest ?? (element.matches(BUTTONS) ? element.closest(ROWS) : null) ?? element
}

/** From the box inwards; null where the element is not in it. */
function wayTo(element: Element, box: Element): string | null {
  const around = parentOf(element)
  const before = around && (around === box ? "" : wayTo(around, box))
  return before === null ? null : `${before} ${element.tagName}.${element.classList[0]}`
}

/** A bare number counts only where it is all that the control shows. */
function ownTexts(element: Element): readonly string[] {
  const held = element.matches(HOLDERS) ? "" : readableValue(element)
  const texts = [...textsIn(element), ...[held, ...namesOf(element)].map(tidy).filter(Boolean)]
  const words = texts.filter(lettersOf)
  return words.length > 0 || element.querySelector("svg, img, i") ? words : texts
}

/** The first texts of the box, without those of buttons: some only appear under the mouse. */
function textsIn(box: Element): readonly string[] {
  const texts = new Set<string>()
  const add = (node: Node) => {
    if (texts.size >= MAX_TEXTS) return
    if (node instanceof HTMLImageElement && node.alt) texts.add(tidy(node.alt))
    if (node instanceof Text && /[\p{L}\p{N}]/u.test(node.data)) texts.add(tidy(node.data))
    if (!(node instanceof Element) || node.matches(`${HOLDERS}, script, style`)) return
    if (node !== box && node.matches(BUTTONS)) return
    const parts = node instanceof HTMLSlotElement ? node.assignedNodes() : (node.shadowRoot ?? node).childNodes
    for (const part of parts) add(part)
  }
  add(box)
  return [...texts]
}

const tidy = (text: string) => text.replace(/\s+/g, " ").trim()

/** Figures go on counting, and signs come and go. */
const lettersOf = (text: string) =>
  (text.replace(/\d+\p{L}{1,2}\b/gu, " ").match(/\p{L}+/gu) ?? []).map((word) => word.replace(/s$/, "")).join(" ")

/** "Order 2" is a name with its figure, "2 new" is none. */
const namesIn = (text: string) => [lettersOf(text), /^\D*\p{L}/u.test(text) ? text : ""].filter(Boolean)

const nameOf = (text: string) => lettersOf(text) || text

const formsOf = (texts: readonly string[]): ReadonlySet<string> =>
  new Set(texts.flatMap((text) => [text, lettersOf(text)]))

/** Fails when the element, or what is met in its place, stands for something else by now. */
export function checkKnown(name: string, was: Known, seen: readonly Known[], element: Element | null): void {
  const elements = [element, ...seen.map((known) => known.element), ...controlsInView()]
  const now = know([...new Set(elements)].filter((one) => one?.isConnected) as Element[], seen)
  const is = now.find((known) => known.element === element)
  // A list that was drawn anew has other elements, none of which was there before.
  const isOther =
    element !== was.element && (was.element.isConnected || seen.some((known) => known.element === element))
  const isSame = is && !isOther && keeps(was.own.map(nameOf), is.own) && keeps(was.telling, is.texts)
  if (isSame && !hasMoved(was, is, seen, now)) return
  const [before, after] = [was, is].map((known) =>
    shortened([...new Set([...(known?.texts ?? []), ...(known?.own ?? [])])].join(" "), 120),
  )
  throw new NotFound(
    `${name} was "${before}" and is "${after}" by now: the page has changed. Take a new screenshot with marks.`,
  )
}

/** Something of them, where there was anything. */
const keeps = (texts: readonly string[], now: readonly string[]) =>
  texts.length === 0 || texts.some((text) => formsOf(now).has(text))

/** Between its row and another one at least as many texts have wandered as have stayed. */
function hasMoved(was: Known, is: Known, seen: readonly Known[], now: readonly Known[]): boolean {
  const tellingBefore = new Map(seen.map(({ row, telling }) => [row, telling]))
  const textsNow = new Map(now.map(({ row, texts }) => [row, formsOf(texts)]))
  const here = formsOf(is.texts)
  return [...new Set([...tellingBefore.keys(), ...textsNow.keys()])].some((row) => {
    if (row.tagName !== is.row.tagName || areNested(row, is.row) || areNested(row, was.row)) return false
    const [telling, there] = [tellingBefore.get(row) ?? [], textsNow.get(row) ?? new Set()]
    const onlyHere = (text: string) => here.has(text) && !there.has(text)
    const onlyThere = (text: string) => there.has(text) && !here.has(text)
    const wandered = was.telling.filter(onlyThere).length + telling.filter(onlyHere).length
    const stayed = was.telling.filter(onlyHere).length + telling.filter(onlyThere).length
    return wandered > 0 && wandered >= stayed
  })
}

/** A button may say something else once it is pressed, as "Play" does, and is meant all the same. */
export function followPress(element: Element): void {
  const learn = () => {
    for (const one of seenBefore(element)) {
      one.own = ownTexts(element)
      if (one.row === element && !keeps(one.telling, one.own)) one.telling = one.own.map(nameOf)
    }
  }
  element.addEventListener("click", () => setTimeout(learn, PRESSED_MS), { once: true })
}

const PRESSED_MS = 120

const seenBefore = (element: Element): readonly Known[] =>
  [...(globals.__pmrMarks ?? []), ...(globals.__pmrPlaces ?? [])].filter((known) => known.element === element)

/** What tells a control from others that are called the same. */
export function rowOf(element: Element, others: readonly Element[] = []): string {
  const { row } = seenBefore(element)[0] ?? know([element, ...others])[0]!
  return row === element ? "" : shortened(tidy(shownText(row)), 100)
}
