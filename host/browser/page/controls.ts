import type { NamedControl, StepControl } from "../../../common/tools/riskySteps.ts"
import {
  __label,
  boxOf,
  CONTROLS,
  elementAt,
  globals,
  isWithin,
  NotFound,
  nameOf,
  shortened,
  shownText,
  TEXT_FIELDS,
} from "./elements.ts"
import { findField, findPressed, hasMark } from "./find.ts"
import { controlAround, rememberPlaces } from "./known.ts"
import type { MeantControl, PageAnswer, StepMeaning } from "./requests.ts"

const BUTTONS = [
  "button, summary, [role=button], [role^=menuitem]",
  ...["button", "image", "reset", "submit"].map((type) => `input[type=${type}]`),
  // A link that leads nowhere is there to be pressed.
  "a:not([href]), a[href='#'], a[href^='javascript:']",
  "a[class*=btn i], a[class*=button i], a[data-method], [class*=menu i] li, [class*=dropdown i] li",
].join()
const ROWS = "li, tr, article, [role=listitem], [role=option], [role=row]"
const MAX_LABEL = 90
/** A plain box that can be pressed and shows more than this is a card. */
const MAX_BUTTON_LABEL = 30

/** Tells what stands on the controls that steps mean, and changes nothing. */
export function controlsScript(steps: readonly StepMeaning[]): PageAnswer {
  // Whoever reads the question knows the places by it.
  if (!globals.__pmrPlaces && steps.some(({ x }) => x !== undefined)) rememberPlaces()
  const controls = steps.map(
    ({ drop, ...step }): StepControl => ({ ...named(step), ...(drop && { drop: named(drop) }) }),
  )
  return { ok: true, controls }
}

function named(meant: MeantControl): NamedControl {
  const element = elementMeant(meant)
  if (!element) return {}
  if (element.matches(TEXT_FIELDS)) return { label: nameOf(element), kind: "field" }
  const words = wordsOn(element)
  const label = shortened(words || __label(element), MAX_LABEL)
  const isPlain = !element.matches(CONTROLS) && !element.closest(ROWS)
  const isButton = element.matches(BUTTONS) || (isPlain && label.length <= MAX_BUTTON_LABEL)
  return { label, ...(words && isButton && { kind: "button" }) }
}

/** A sign may stand on it that only its description explains. */
function wordsOn(element: Element): string {
  const shown = shownText(element).replace(/\s+/g, " ").trim()
  const told = element.getAttribute("aria-label") ?? element.getAttribute("title") ?? ""
  return shown ? [...new Set([shown, told.trim()])].join(" ").trim() : __label(element, "") || iconName(element)
}

/** Of a button that shows only a picture, what is read out to those who don't see it. */
function iconName(element: Element): string {
  const root = element.getRootNode() as Document | ShadowRoot
  const ids = element.getAttribute("aria-labelledby")?.split(/\s+/) ?? []
  const labels = ids.map((id) => root.getElementById?.(id)?.textContent)
  const parts = [element, ...element.querySelectorAll("[alt], [aria-label], [title], svg title")]
  const names = parts.map((part) =>
    part.matches("svg title")
      ? part.textContent
      : ["alt", "aria-label", "title"].map((name) => part.getAttribute(name)).find(Boolean),
  )
  return [...labels, ...names].filter(Boolean).join(" ").replace(/\s+/g, " ").trim()
}

function elementMeant({ target, isField, x, y }: MeantControl): Element | null {
  try {
    if (x !== undefined && y !== undefined) return controlAround(elementAt(x, y))
    if (!target.selector && !target.text && !hasMark(target)) return null
    if (isField) return findField(target)
    const [element] = findPressed(target)
    return hasMark(target) ? element : (controlAround(element) ?? controlInMiddle(element) ?? element)
  } catch (error) {
    // The step itself will say so.
    if (error instanceof NotFound) return null
    throw error
  }
}

/** Of a box that is no control, what a press on it meets. */
function controlInMiddle(element: Element): Element | null {
  const { x, y } = boxOf(element)
  const hit = elementAt(x, y)
  return hit && isWithin(hit, element) ? controlAround(hit) : null
}
