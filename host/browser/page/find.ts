import type { Overlay, PageAnswer, Target } from "./requests.ts"

const LABELLED =
  "a, button, input, select, textarea, label, summary, [role=button], [role=link], [role=tab], [role=menuitem], [role=checkbox], [role=switch], [onclick], [tabindex]"

/** What stays in a page between two requests. */
interface PageGlobals {
  __pmrMarks?: readonly Element[]
  __pmrOverlay?: Overlay
  __pmrPasswordBoxes?: WeakSet<Element>
  __pmrUser?: { readonly at: number; readonly kind: string }
  /** On the page's own clock. */
  __pmrAgentUntil?: number
}

export const globals = window as unknown as PageGlobals

/** A target that cannot be found, in words for the model. */
export class NotFound extends Error {}

/** The element that is meant. Fails when there is none. */
export function find(target: Target): HTMLElement {
  const element = __find(target)
  if (!element) throw new NotFound("no element matched")
  return element as HTMLElement
}

const NO_TEXT = ["button", "checkbox", "file", "image", "radio", "reset", "submit"].map((type) => `[type=${type}]`)
const TEXT_FIELDS = `input:not(${NO_TEXT}), textarea, [contenteditable]:not([contenteditable=false]), [role=textbox]`

/** The field that is meant: a label stands for its field, and a button of the same name is none. */
export function findField(target: Target, fields = TEXT_FIELDS): HTMLElement {
  const isByText = !target.selector && Boolean(target.text) && !hasMark(target)
  const element = (isByText && namedField(target.text ?? "", fields)) || find(target)
  return (element instanceof HTMLLabelElement && element.control) || (element as HTMLElement)
}

/** What a field holds is not its name. The one that is called just so comes before those that are called a little more. */
function namedField(text: string, fields: string): Element | null {
  const wanted = plainName(text)
  let best: Element | null = null
  let length = Number.POSITIVE_INFINITY
  for (const field of document.querySelectorAll(fields)) {
    if (!__vis(field)) continue
    for (const name of namesOf(field).map(plainName)) {
      if (name.length >= length || !name.includes(wanted)) continue
      best = field
      length = name.length
    }
  }
  return best
}

/** Without the signs that stand behind many labels. */
const plainName = (name: string) =>
  name
    .replace(/\s+/g, " ")
    .replace(/[\s:*]+$/, "")
    .trim()
    .toLowerCase()

function namesOf(field: Element): readonly string[] {
  const names = [textBeside(field), ...NAMING.map((attribute) => field.getAttribute(attribute) ?? "")].filter(Boolean)
  return names.length > 0 ? names : [field.getAttribute("name") ?? ""].filter(Boolean)
}

/** What a person calls a field. */
export const nameOf = (field: Element): string => shortened((namesOf(field)[0] ?? "").replace(/\s+/g, " ").trim(), 100)

/** A text says that it was cut, or the beginning of a saved key would not be known for what it is. */
export const shortened = (text: string, length: number): string =>
  text.length > length ? `${text.slice(0, length)}…` : text

const hasMark = ({ mark }: Target) => mark !== undefined && mark !== null && mark !== ""

/** Also by a text as it was shortened. */
export function __find(target: Target): Element | null {
  const whole = target.text?.replace(/(?<=.)…$/, "")
  return findExactly(target) ?? (whole && whole !== target.text ? findExactly({ ...target, text: whole }) : null)
}

/** The mark decides before the selector, and that before the text. */
function findExactly(target: Target): Element | null {
  const { selector, text = "", mark } = target
  if (hasMark(target)) return marked(mark)
  const wanted = text.toLowerCase()
  if (selector) {
    const matches = selectAll(selector)
    const shown = matches.find((element) => __vis(element) && __label(element).toLowerCase().includes(wanted))
    // Without a text a hidden match is better than none.
    return shown ?? (wanted ? null : (matches[0] ?? null))
  }
  return wanted ? closestMatch(LABELLED, text) : null
}

function closestMatch(selector: string, text: string): Element | null {
  const wanted = text.toLowerCase()
  let best: Element | null = null
  let length = Number.POSITIVE_INFINITY
  for (const element of document.querySelectorAll(selector)) {
    const label = __label(element)
    // The shortest label that holds the text is the closest one.
    if (label.length >= length || !label.toLowerCase().includes(wanted) || !__vis(element)) continue
    best = element
    length = label.length
  }
  return best
}

function marked(mark: unknown): Element {
  const element = globals.__pmrMarks?.[Number(mark)]
  if (!element) throw new NotFound(`no element is marked ${mark} — take a new screenshot with marks first`)
  if (!element.isConnected) {
    throw new NotFound(`element ${mark} is no longer on the page — take a new screenshot with marks`)
  }
  return element
}

export function selectAll(selector: string): readonly Element[] {
  try {
    return [...document.querySelectorAll(selector)]
  } catch (error) {
    throw new NotFound(`Invalid CSS selector: ${(error as Error).message}`)
  }
}

export function __vis(element: Element): boolean {
  const { width, height } = element.getBoundingClientRect()
  if (width <= 0 || height <= 0) return false
  const { visibility, display, opacity } = getComputedStyle(element)
  return visibility !== "hidden" && display !== "none" && Number(opacity || 1) > 0.05
}

const NAMING = ["aria-label", "placeholder", "title"]

/** All that a person could call the element by. */
export function __label(element: Element): string {
  const besides = textBeside(element)
  const name = NAMING.map((attribute) => element.getAttribute(attribute)).find(Boolean)
  const names = [besides, name ?? (besides ? "" : element.getAttribute("name"))]
  return [shownText(element), readableValue(element), ...names].join(" ").replace(/\s+/g, " ").trim()
}

/** What a person reads beside a field. */
function textBeside(element: Element): string {
  const ids = element.getAttribute("aria-labelledby")?.split(/\s+/) ?? []
  const named = ids.map((id) => document.getElementById(id)).filter((label) => label !== null)
  const labels = named.length > 0 ? named : [...((element as HTMLInputElement).labels ?? [])]
  return labels.map(ownText).join(" ")
}

/** The text of a label without that of the field within it. */
function ownText(label: Node): string {
  if (label instanceof Text) return label.data
  if (!(label instanceof Element) || label.matches("select, textarea, script, style") || !__vis(label)) return ""
  return [...label.childNodes].map(ownText).join(" ")
}

/** Nothing of a password box, also when it has been made to show its text: a piece of a saved password is not recognised. */
export function readableValue(element: Element): string {
  const { type, value } = element as HTMLInputElement
  if (type === "password") globals.__pmrPasswordBoxes = (globals.__pmrPasswordBoxes ?? new WeakSet()).add(element)
  // Every box to tick has this value unless its page gives another.
  if (value === "on" && (type === "checkbox" || type === "radio")) return ""
  return typeof value === "string" && !globals.__pmrPasswordBoxes?.has(element) ? value : ""
}

/** The text as a person sees it, without what is hidden. */
export function shownText(element: Element): string {
  // biome-ignore lint/performance/useDomNodeTextContent: what counts is what can be seen
  return (element as HTMLElement).innerText ?? ""
}

export const tagOf = (element: Element) => element.tagName.toLowerCase()

export function __desc(element: Element): PageAnswer {
  return { tag: tagOf(element), label: shortened(__label(element), 100) }
}

/** Its centre and size in the viewport. */
export function boxOf(element: Element) {
  const { left, top, width, height } = element.getBoundingClientRect()
  return {
    x: Math.round(left + width / 2),
    y: Math.round(top + height / 2),
    w: Math.round(width),
    h: Math.round(height),
  }
}
