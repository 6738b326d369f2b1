import {
  boxOf,
  CONTROLS,
  elementAt,
  elementsIn,
  faceOf,
  globals,
  hasHand,
  NotFound,
  namesOf,
  ownText,
  parentOf,
  readableValue,
  shortened,
  shownText,
  TEXT_FIELDS,
} from "./elements.ts"
import type { PageAnswer } from "./requests.ts"

/**
 * How a control is known again. Lists keep their elements and change the words in them, so that an element may mean
 * somebody else by the time of the press.
 */
export interface Known {
  /** Of the box so many steps around it, by which it can be told from others of the same words. */
  readonly up: number
  readonly words: string
  /** Nothing less tells it from the others. Elsewhere what goes on changing is left out. */
  readonly isWhole: boolean
  /** What it says itself. */
  readonly own: string
  /** The first text of the box that no other one has, such as a name. */
  readonly lead: string
}

/** What a picture showed at a place. */
export interface KnownPlace {
  readonly element: Element
  readonly box: DOMRect
  readonly known: Known
}

const BUTTONS = "button, [role=button], [type=button], [type=submit]"
/** What stands in them was typed or chosen there. */
const HOLDERS = `${TEXT_FIELDS}, select, [role=combobox], [aria-haspopup]`
/** Some buttons only appear under the mouse, or change their words when they are pressed; times go on by themselves. */
const CHANGING = `${HOLDERS}, ${BUTTONS}, time, script, style`
const ROWS = "tr, li, article, [role=row], [role=listitem]"
const MAX_UP = 8
const MAX_PLACES = 600

/** The elements in the order of the page; answers them in the same order. */
export function know(elements: readonly Element[]): readonly Known[] {
  const groups = new Map<string, Element[]>()
  for (const element of elements) {
    const words = wordsOf(element, 0, false)
    groups.set(words, [...(groups.get(words) ?? []), element])
  }
  const told = new Map([...groups.values()].flatMap(tellApart))
  const boxes = elements.map((element) => boxAround(element, told.get(element)!.up))
  const texts = elements.map((element, n) => textsIn(element, boxes[n]!))
  const holders = new Map<string, Element[]>()
  for (const [n, held] of texts.entries()) {
    for (const text of held) holders.set(text, [...(holders.get(text) ?? []), boxes[n]!])
  }
  return elements.map((element, n) => {
    const box = boxes[n]!
    const isOnlyHere = (text: string) =>
      (holders.get(text) ?? []).every((other) => other.contains(box) || box.contains(other))
    const own = wordsOf(element, 0, false)
    return { ...told.get(element)!, own, lead: [...texts[n]!].find(isOnlyHere) ?? "" }
  })
}

const MAX_TEXTS = 20

/** The first texts of the box, and of what stands beside a field. */
function textsIn(element: Element, box: Element): ReadonlySet<string> {
  const texts = new Set<string>()
  for (const part of [box, ...((element as HTMLInputElement).labels ?? [])]) {
    const walker = document.createTreeWalker(part, NodeFilter.SHOW_TEXT)
    while (texts.size < MAX_TEXTS && walker.nextNode()) {
      const { data, parentElement } = walker.currentNode as Text
      if (/\p{L}/u.test(plain(data, false)) && !parentElement?.matches("script, style")) texts.add(plain(data, true))
    }
  }
  return texts
}

type Told = Omit<Known, "own" | "lead">

/** Goes outwards from controls of the same words, until what is around each of them tells it from the others. */
function tellApart(group: readonly Element[]): readonly (readonly [Element, Told])[] {
  const known: [Element, Told][] = []
  let open = group.map((element, n) => ({ element, beside: [group[n - 1], group[n + 1]] }))
  for (let up = 0; open.length > 0; up++) {
    const words = open.map(({ element }) => wordsOf(element, up, false))
    open = open.filter(({ element, beside }, n) => {
      const isAlone = words.indexOf(words[n]!) === words.lastIndexOf(words[n]!)
      const wider = parentOf(boxAround(element, up))
      const isWidest = !wider || up === MAX_UP || beside.some((other) => other && wider.contains(other))
      if (!isWidest && !(isAlone && isWithRow(element, up))) return true
      known.push([element, { up, words: wordsOf(element, up, !isAlone), isWhole: !isAlone }])
      return false
    })
  }
  return known
}

/** A button says what it does, and seldom to whom. */
function isWithRow(element: Element, up: number): boolean {
  const row = element.matches(`:is(${BUTTONS}):not([aria-expanded])`) ? element.closest(ROWS) : null
  return !row || boxAround(element, up).contains(row)
}

function wordsOf(element: Element, up: number, isWhole: boolean): string {
  const box = boxAround(element, up)
  const held = element.matches(HOLDERS) ? "" : `${textWithin(element)} ${readableValue(element)}`
  const own = plain([held, ...namesOf(element)].join(" "), isWhole)
  const around = up === 0 ? "" : plain(isWhole ? shownText(box) : textWithin(box), isWhole)
  return around.includes(own) ? around : `${around} ${own}`.trim()
}

/** Figures go on counting, and "just now" becomes "2 minutes ago". */
const plain = (text: string, isWhole: boolean) =>
  (isWhole
    ? text
    : text
        .replace(/(\d\s+\p{L}+?)s\b/gu, "$1")
        .replace(/[\d.,:%€$£+−-]+/g, " ")
        .replace(AGES, " ")
  )
    .replace(/\s+/g, " ")
    .trim()

const AGES = /\b(?:just now|(?:an? )?(?:few )?(?:sec(?:ond)?|min(?:ute)?|hour|day)s? ago|[smhd])\b/gi

const textWithin = (box: Element) => [...box.childNodes].map((part) => ownText(part, CHANGING)).join(" ")

function boxAround(element: Element, up: number): Element {
  let box = element
  for (let step = 0; step < up; step++) box = parentOf(box) ?? box
  return box
}

/** Fails when the element says something else by now. */
export function checkKnown(name: string, element: Element | null, known: Known, seen = element): void {
  const { up, words, isWhole } = known
  const now = element ? wordsOf(element, up, isWhole) : ""
  if (now === words || (element && element === seen && isStill(element, known))) return
  const [was, is] = [words, now].map((text) => `"${shortened(text, 120)}"`)
  throw new NotFound(`${name} was ${was} and is ${is} by now: the page has changed. Take a new screenshot with marks.`)
}

/** States change, names stay. But where its old words stand on another control by now, the list has moved. */
function isStill(element: Element, { up, words, isWhole, own, lead }: Known): boolean {
  if (!lead || !textsIn(element, boxAround(element, up)).has(lead)) return false
  if (up > 0 && wordsOf(element, 0, false) !== own) return false
  const others = [...(globals.__pmrMarks ?? []), ...(globals.__pmrPlaces ?? []).map((place) => place.element)]
  return !others.some((one) => one !== element && one.isConnected && wordsOf(one, up, isWhole) === words)
}

/** A button may say something else once it is pressed, as "Play" does, and is meant all the same. */
export function followPress(element: Element): void {
  if (!element.matches(BUTTONS)) return
  const learn = (known: Known): Known => {
    const { up, isWhole } = known
    const texts = textsIn(element, boxAround(element, up))
    const lead = up === 0 ? ([...texts][0] ?? "") : known.lead
    if (up > 0 && !texts.has(lead)) return known
    return { up, isWhole, lead, words: wordsOf(element, up, isWhole), own: wordsOf(element, 0, false) }
  }
  const learnAll = () => {
    const marks = globals.__pmrMarks ?? []
    globals.__pmrKnown = globals.__pmrKnown?.map((known, n) => (marks[n] === element ? learn(known) : known))
    globals.__pmrPlaces = globals.__pmrPlaces?.map((place) =>
      place.element === element ? { ...place, known: learn(place.known) } : place,
    )
  }
  element.addEventListener("click", () => setTimeout(learnAll, PRESSED_MS), { once: true })
}

const PRESSED_MS = 120

/** What tells a control from others that are called the same. */
export function rowOf(element: Element, others: readonly Element[] = []): string {
  const mark = globals.__pmrMarks?.indexOf(element) ?? -1
  const seen = globals.__pmrPlaces?.find((place) => place.element === element)
  const { up } = globals.__pmrKnown?.[mark] ?? seen?.known ?? know([element, ...others])[0]!
  return up > 0 ? shortened(shownText(boxAround(element, up)).replace(/\s+/g, " ").trim(), 100) : ""
}

/** Keeps what can be pressed in the viewport, for steps that name a place. */
export function rememberPlaces(): PageAnswer {
  const elements: Element[] = []
  for (const element of elementsIn(document)) {
    if (elements.length >= MAX_PLACES) break
    const { x, y } = boxOf(element)
    const isInView = x >= 0 && y >= 0 && x <= innerWidth && y <= innerHeight
    if (isInView && (element.matches(CONTROLS) || hasHand(element)) && controlAround(elementAt(x, y)) === element) {
      elements.push(element)
    }
  }
  const known = know(elements)
  globals.__pmrPlaces = elements.map((element, n) => placeOf(element, known[n]!))
  return { ok: true }
}

/** What somebody was told of a place by other words than a picture. */
export function rememberPlace(element: Element | null): void {
  const control = controlAround(element)
  if (!control) return
  const others = globals.__pmrPlaces?.filter((place) => place.element !== control) ?? []
  globals.__pmrPlaces = [...others, placeOf(control, know([control])[0]!)]
}

const placeOf = (element: Element, known: Known): KnownPlace => ({
  element,
  box: faceOf(element).getBoundingClientRect(),
  known,
})

export const placeAt = (x: number, y: number): KnownPlace | undefined =>
  globals.__pmrPlaces?.findLast(
    ({ box: { left, top, right, bottom } }) => x >= left && x <= right && y >= top && y <= bottom,
  )

/** The control that a press on the element counts for. */
export function controlAround(element: Element | null): Element | null {
  for (let around = element; around; around = parentOf(around)) if (around.matches(CONTROLS)) return around
  let box = element && hasHand(element) ? element : null
  for (let around = box && parentOf(box); around && hasHand(around); around = parentOf(around)) box = around
  return box
}
