import { asText, type JsonRecord, listOf, recordOf } from "../json.ts"
import { withRiskFirst } from "./risk.ts"
import { isRiskyBrowserStep, isRiskyDesktopStep, type MarkedControls, stepType } from "./riskySteps.ts"
import { actionVerb } from "./verbs.ts"
import { inOneLine } from "./visibleText.ts"

/** The steps of a `browser_act` call in words, a line each, as whoever is asked about them reads them. */
export function describeBrowserActions(args: JsonRecord): string {
  return stepLines(stepsOf(args), browserStep, isRiskyBrowserStep)
}

/** The same for `desktop_act`, with a line each for new programs and for the use of the mouse. */
export function describeDesktopActions(args: JsonRecord): string {
  const apps = listOf(args._newApps).map(worded).filter(Boolean)
  const lines = [
    apps.length > 0 && `Allow Pelmora to use ${inOneLine(apps.join(", "))} in this chat?`,
    args.allow_mouse && "It may use your mouse and keyboard (move the mouse or press Esc to stop).",
    stepLines(stepsOf(args), desktopStep, isRiskyDesktopStep),
  ]
  return lines.filter(Boolean).join("\n")
}

function stepLines(
  steps: readonly Step[],
  describe: (step: Step) => string,
  isRisky: (step: Step, marked: MarkedControls) => boolean,
): string {
  const textOf = (step: Step) => inOneLine(describe(step))
  const risky = steps.filter((step) => isRisky(step, step.marked)).map(textOf)
  return withRiskFirst(steps.map(textOf).join("\n→ "), [...new Set(risky)])
}

/** What is known of the controls that a step names by their marks. */
export function markedControls(args: JsonRecord, { mark, to_mark: drop }: JsonRecord): MarkedControls {
  return {
    label: asText(atMark(args._marks, mark)),
    isTextField: atMark(args._textFields, mark) === true,
    dropLabel: asText(atMark(args._marks, drop)),
  }
}

/** Reads the mark as a number, as the host does: "04" and [4] are the same control. */
const atMark = (facts: unknown, mark: unknown): unknown =>
  mark === undefined || mark === null || mark === "" ? undefined : recordOf(facts)[Number(mark)]

function browserStep(step: Step): string {
  const type = stepType(step) || "?"
  const target =
    markOf(step.mark, step.marked.label) ||
    firstOf(step.selector, step.match, step.text, step.key) ||
    pointOf(step.x, step.y)
  if (type === "type" || type === "fill" || type === "keys") {
    const verb = type === "keys" ? "type (keystrokes)" : "type"
    const field = markOf(step.mark, step.marked.label) || firstOf(step.selector, step.match) || "the field"
    return `${verb} "${worded(step.text ?? step.value)}" into ${field}${step.submit || step.enter ? " + submit" : ""}`
  }
  if (type === "drag") {
    const drop =
      markOf(step.to_mark, step.marked.dropLabel) ||
      firstOf(step.to_selector, step.to_text) ||
      pointOf(step.to_x, step.to_y)
    return `drag ${target || "?"} → ${drop || "?"}`
  }
  return joined(actionVerb(type), target)
}

function desktopStep(step: Step): string {
  const type = stepType(step) || "?"
  const target =
    markOf(step.mark, step.marked.label) ||
    firstOf(step.name, step.name_contains, step.automation_id) ||
    pointOf(step.x, step.y)
  const place = step.window ? ` in ${worded(step.window)}` : ""
  switch (type) {
    case "type":
    case "set_value":
    case "paste": {
      const into = target ? ` into ${target}` : ""
      const verb = type === "paste" ? "paste" : "type"
      return `${verb} ${typedText(worded(step.text))}${into}${place}${step.submit ? " + Enter" : ""}`
    }
    case "press":
    case "hold_key":
      return `${actionVerb(type)} ${worded(step.key) || "?"}${Number(step.repeat) > 1 ? ` ×${step.repeat}` : ""}`
    case "open":
      return `open ${worded(step.path)}`
    case "drag": {
      const drop = markOf(step.to_mark, step.marked.dropLabel) || firstOf(step.to_name) || pointOf(step.to_x, step.to_y)
      return `drag ${target || "?"} → ${drop || "?"}`
    }
    default:
      return `${joined(actionVerb(type), target)}${place}`
  }
}

/** Saved sign-ins are named instead of quoted. */
function typedText(text: string): string {
  if (!/\{\{\s*secret\s*:/i.test(text)) return `"${text}"`
  return text
    .replace(/\{\{\s*secret\s*:\s*([\w-]{1,40})\s*\.\s*(?:user|username|email)\s*\}\}/gi, "your $1 username")
    .replace(/\{\{\s*secret\s*:\s*([\w-]{1,40})\s*\}\}/gi, "your saved $1 password")
    .trim()
}

type Step = JsonRecord & { readonly marked: MarkedControls }

const stepsOf = (args: JsonRecord): readonly Step[] =>
  listOf(args.actions)
    .map(recordOf)
    .map((step) => ({ ...step, marked: markedControls(args, step) }))
const worded = (value: unknown): string => (value === undefined || value === null ? "" : String(value))
const firstOf = (...values: readonly unknown[]): string => values.map(worded).find(Boolean) ?? ""
const markOf = (mark: unknown, label?: unknown): string =>
  mark === undefined || mark === null ? "" : `#${mark}${label ? ` "${label}"` : ""}`
const pointOf = (x: unknown, y: unknown): string => (x === undefined || x === null ? "" : `(${x},${y})`)
const joined = (verb: string, target: string): string => (target ? `${verb} ${target}` : verb)
