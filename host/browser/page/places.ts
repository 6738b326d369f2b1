import {
  boxOf,
  CONTROLS,
  controlAround,
  elementAt,
  elementsIn,
  faceOf,
  globals,
  hasHand,
  NotFound,
} from "./elements.ts"
import { findKnown, type Known, know, passIdsOn } from "./known.ts"
import type { PageAnswer } from "./requests.ts"

/** What can be pressed where, for steps that name a place. */

const MAX_PLACES = 600

/** Keeps what a picture shows. */
export function rememberPlaces(): PageAnswer {
  passIdsOn()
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

/**
 * What somebody has seen at this place, with the same point of it wherever it stands now; otherwise what a press would
 * meet. Fails when it is gone.
 */
export function meantAt(
  x: number,
  y: number,
): { readonly element: Element | null; readonly x: number; readonly y: number } {
  if (!globals.__pmrPlaces) throw new NotFound("nothing of this page has been seen yet. Take a new screenshot.")
  const seen = placeAt(x, y)
  if (!seen) return { element: controlAround(elementAt(x, y)), x, y }
  const element = findKnown(`the place (${x},${y})`, seen)
  const { left, top } = faceOf(element).getBoundingClientRect()
  return { element, x: Math.round(x + left - seen.place.left), y: Math.round(y + top - seen.place.top) }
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
