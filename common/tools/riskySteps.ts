import { asText, type JsonRecord } from "../json.ts"
import { CLEARED, COMMAND, COMMAND_ON_LINK, DANGEROUS, DANGEROUS_ELSEWHERE } from "./riskyWords.ts"

/** The key that sends in most programs. */
const SENDING_KEY = /^(?:ctrl|control|cmd|command|meta)\+(?:enter|return)$/i

/** "Search the archive" only looks. Selectors have other signs than words. */
const SEARCHES = /^[^\p{L}#.[]*search (?!.*\band\b)[\p{L} .…]+$/iu

/** Judges the name, label, selector or key of a control; "btnSend" and "#submit-order" are read as words. */
export function isRiskyControl(control: string): boolean {
  const forms = formsOf(control)
  const isLike = (pattern: RegExp) => forms.some((form) => pattern.test(form))
  if (SEARCHES.test(forms[0])) return false
  return isLike(DANGEROUS) || isLike(SENDING_KEY) || (isLike(DANGEROUS_ELSEWHERE) && !CLEARED.test(forms[0]))
}

/** The same for a row, a card or a link, which show subjects and titles: "Delete chat" is a command there, "Your order" none. */
const isRiskyTitle = (title: string, command: RegExp): boolean =>
  isRiskyControl(title) && formsOf(title).some((form) => command.test(form))

function formsOf(control: string): readonly [name: string, ...others: string[]] {
  const name = control.normalize("NFC")
  const words = name.replace(/([a-z\d])([A-Z])/g, "$1 $2").replace(/[_-]+/g, " ")
  // Without a price, an arrow, or what a selector has around it. But "3 Antworten" are a list, and "Order 4711" is a letter.
  const alone = /^(?:\d+ \p{L}+|\p{L}+ #?\d+)$/u.test(name)
    ? ""
    : words.replace(/[^\p{L}]+|\b(?:btn|button|chf|eur|gbp|usd)\b/giu, " ").trim()
  return [name, words, alone]
}

/**
 * What a step can do with a control that sends or deletes: nothing, press it with the mouse or otherwise, type into it,
 * which sends only together with Enter, or drop something on it.
 */
type Effect = "nothing" | "click" | "press" | "type" | "drop"

/** All steps in programs of the desktop. Whoever adds one says here what it can do. */
export const DESKTOP_STEPS = {
  click: "click",
  double_click: "click",
  triple_click: "click",
  right_click: "nothing",
  middle_click: "click",
  hover: "nothing",
  drag: "drop",
  mouse_down: "click",
  mouse_up: "click",
  type: "type",
  paste: "type",
  copy: "nothing",
  press: "press",
  hold_key: "press",
  scroll: "nothing",
  invoke: "press",
  set_value: "type",
  toggle: "press",
  select: "press",
  expand: "press",
  focus: "nothing",
  open: "nothing",
  wait: "nothing",
} as const satisfies Readonly<Record<string, Effect>>

/** The same on web pages, where `fill` and `key` are other names for `type` and `press`. */
export const BROWSER_STEPS = {
  click: "click",
  double_click: "click",
  right_click: "nothing",
  hover: "nothing",
  drag: "drop",
  type: "type",
  fill: "type",
  keys: "type",
  select: "nothing",
  press: "press",
  key: "press",
  scroll: "nothing",
  wait: "nothing",
  back: "nothing",
  forward: "nothing",
} as const satisfies Readonly<Record<string, Effect>>

/** A control as its page or program tells of it, whatever a step calls it. Nothing: it can't be told yet. */
export interface NamedControl {
  readonly label?: string
  /** A press on a field only puts the caret there, one on a link opens another page. Rows and cards are none of them. */
  readonly kind?: "button" | "field" | "link"
  /** What is to be read beside a button, which tells for whom it is. */
  readonly row?: string
  /** Others go by the same name, which may mean one of them after the steps before. */
  readonly isOneOfMany?: true
}

export interface StepControl extends NamedControl {
  /** On which something is dropped. */
  readonly drop?: NamedControl
}

/** Whether a step on a web page may send or delete something. */
export function isRiskyBrowserStep(step: JsonRecord, control: StepControl = {}): boolean {
  // What is typed is no name.
  const text = BROWSER_STEPS[stepType(step) as keyof typeof BROWSER_STEPS] === "type" ? "" : step.text
  // What a later step names may come only with the steps before it: until then "Deleted items" is the closest to "Delete".
  const isOther = (name: string) => name !== control.label && isRiskyTitle(name, COMMAND)
  const isToCome = step._isLater && control.kind !== "field" && [text, step.match].map(asText).some(isOther)
  return isRisky(BROWSER_STEPS, step, [text, step.match, step.selector], isToCome ? { drop: control.drop } : control)
}

/** The same for a step in a program of the desktop. */
export function isRiskyDesktopStep(step: JsonRecord, control: StepControl = {}): boolean {
  return isRisky(DESKTOP_STEPS, step, [step.name, step.name_contains, step.automation_id], control)
}

function isRisky(
  effects: Readonly<Record<string, Effect>>,
  step: JsonRecord,
  names: readonly unknown[],
  { drop, ...control }: StepControl,
): boolean {
  const type = stepType(step)
  switch (Object.hasOwn(effects, type) ? effects[type]! : "press") {
    case "nothing":
      return false
    case "click":
      return control.kind !== "field" && namesRisk(names, control)
    case "press":
      return isRiskyControl(asText(step.key)) || namesRisk(names, control)
    case "type": {
      const sends = step.submit || step.enter || (type === "keys" && /[\r\n]/.test(asText(step.text || step.value)))
      return Boolean(sends) && namesRisk(names, control)
    }
    case "drop":
      return namesRisk([step.to_name, step.to_text, step.to_selector], drop)
  }
}

/** By what stands on the control, however a step names it. A selector can tell more than a button's "Yes". */
function namesRisk(names: readonly unknown[], { label = "", kind }: NamedControl = {}): boolean {
  if (kind === "link") return isRiskyTitle(label, COMMAND_ON_LINK)
  if (!kind && /\p{L}/u.test(label)) return isRiskyTitle(label, COMMAND)
  return [...names, label].map(asText).some(isRiskyControl)
}

export const isGiven = (value: unknown): boolean => value !== undefined && value !== null && value !== ""

/** The one reading of a step's name, so that no other spelling gets a step past the user. */
export const stepType = (step: JsonRecord): string =>
  asText(step.type || step.action)
    .toLowerCase()
    .replaceAll("-", "_")
