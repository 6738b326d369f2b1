import { faceOf, globals, NotFound, shortened, shownText } from "./elements.ts"
import { controlsInView } from "./places.ts"
import { formsOf, matterOf, nameOf, namesIn, ownTexts, rowAround, textsIn, tidy } from "./rows.ts"

/**
 * How a control is known again. Lists keep their elements and change the words in them, so that an element may mean
 * somebody else by the time of the press. It is the same as long as it keeps what it says itself, and its row what
 * stands out there and told it from the others. But where another row has as much of that by now, the list has moved.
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
  /** What is to be read beside a button that stands in no row. */
  readonly matter: string
  /** Those that no other row has, such as a name. */
  telling: readonly string[]
  /** The largest of them, as names are. */
  leading: readonly string[]
}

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
    for (const form of formsOf([...held.keys()])) holders.set(form, [...(holders.get(form) ?? []), row])
  }
  const matters = new Map<Element, string>()
  return elements.map((element, n) => {
    const [row, own] = [rows[n]!, owns[n]!]
    const places = texts.get(row)!
    const held = row === element ? own : [...places.keys()]
    const isOnlyHere = (form: string) => (holders.get(form) ?? []).every((other) => areNested(other, row))
    const words = held.flatMap((text) => {
      const name = namesIn(text).find(isOnlyHere)
      return name ? [{ name, size: Number.parseFloat(getComputedStyle(places.get(text) ?? row).fontSize) }] : []
    })
    const largest = Math.max(...words.map(({ size }) => size))
    const telling = words.length > 0 ? words.map(({ name }) => name) : held.filter(isOnlyHere)
    const leading = words.filter(({ size }) => size === largest).map(({ name }) => name)
    return {
      element,
      place: faceOf(element).getBoundingClientRect(),
      own,
      row,
      texts: held,
      matter: row === element ? matterOf(element, matters) : "",
      telling,
      leading: words.length > 0 ? leading : telling,
    }
  })
}

const areNested = (one: Element, other: Element) => one.contains(other) || other.contains(one)

/** Fails when the element, or what is met in its place, stands for something else by now. */
export function checkKnown(name: string, was: Known, seen: readonly Known[], element: Element | null): void {
  const elements = [element, ...seen.map((known) => known.element), ...controlsInView()]
  const now = know([...new Set(elements)].filter((one) => one?.isConnected) as Element[], seen)
  const is = now.find((known) => known.element === element)
  // A list that was drawn anew has other elements, none of which was there before.
  const isOther =
    element !== was.element && (was.element.isConnected || seen.some((known) => known.element === element))
  const isSame = is && !isOther && keeps(was.own.map(nameOf), is.own) && keeps(was.leading, is.texts)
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
      if (one.row !== element || keeps(one.leading, one.own)) continue
      one.telling = one.own.map(nameOf)
      one.leading = one.telling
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
  return row === element ? matterOf(element) : shortened(tidy(shownText(row)), 100)
}

/**
 * In words for the model. Beside a button without a row totals, ages and states change all the time, and nothing tells
 * them from the name of somebody else. So it is pressed, and the model hears what it was pressed for.
 */
export function changeBeside(element: Element, was = seenBefore(element).at(-1)): string {
  const matter = matterOf(element)
  if (!was?.matter || !matter || nameOf(was.matter) === nameOf(matter)) return ""
  return `In the last picture "${was.matter}" stood beside it, and when it was pressed "${matter}".`
}
