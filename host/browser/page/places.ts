import { boxOf, CONTROLS, elementAt, elementsIn, globals, hasHand, NotFound, parentOf } from "./elements.ts"
import { checkKnown, type Known, know } from "./known.ts"
import type { PageAnswer } from "./requests.ts"

/** What can be pressed where, for steps that name a place. */

const MAX_PLACES = 600

/** Keeps what a picture shows. */
export function rememberPlaces(): PageAnswer {
  globals.__pmrPlaces = know(controlsInView())
  return { ok: true }
}

/** What somebody was told of places by other words than a picture. */
export function addPlaces(elements: readonly Element[]): void {
  const controls = new Set(elements.flatMap((element) => controlAround(element) ?? []))
  const others = (globals.__pmrPlaces ?? []).filter(({ element }) => !controls.has(element))
  const known = know([...controls, ...others.map(({ element }) => element)])
  globals.__pmrPlaces = [...others, ...known.slice(0, controls.size)]
}

export const placeAt = (x: number, y: number): Known | undefined =>
  globals.__pmrPlaces?.findLast(
    ({ place: { left, top, right, bottom } }) => x >= left && x <= right && y >= top && y <= bottom,
  )

/** What a press at this place would meet. Fails when that is no longer what somebody has seen there. */
export function controlAt(x: number, y: number): Element | null {
  const element = controlAround(elementAt(x, y))
  if (!globals.__pmrPlaces) throw new NotFound("nothing of this page has been seen yet. Take a new screenshot.")
  const seen = placeAt(x, y)
  if (seen) checkKnown(`the place (${x},${y})`, seen, globals.__pmrPlaces, element)
  return element
}

export function controlsInView(): readonly Element[] {
  const elements: Element[] = []
  for (const element of elementsIn(document)) {
    if (elements.length >= MAX_PLACES) break
    const { x, y } = boxOf(element)
    const isInView = x >= 0 && y >= 0 && x <= innerWidth && y <= innerHeight
    if (isInView && (element.matches(CONTROLS) || hasHand(element)) && controlAround(elementAt(x, y)) === element) {
      elements.push(element)
    }
  }
  return elements
}

/** The control that a press on the element counts for. */
export function controlAround(element: Element | null): Element | null {
  for (let around = element; around; around = parentOf(around)) if (around.matches(CONTROLS)) return around
  let box = element && hasHand(element) ? element : null
  for (let around = box && parentOf(box); around && hasHand(around); around = parentOf(around)) box = around
  return box
}
