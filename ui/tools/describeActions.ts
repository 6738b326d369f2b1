import { type JsonRecord, listOf, recordOf } from "../../common/json.ts"
import { isRiskyBrowserStep, isRiskyDesktopStep, stepType } from "../../common/tools/risk.ts"
import { markLabel } from "./markLabels.ts"
import { actionVerb } from "./verbs.ts"

const MAX_BROWSER_LINE = 400
const MAX_DESKTOP_LINE = 380

/** The steps of a `browser_act` call in one line, as its approval card shows them. */
export function describeBrowserActions(args: JsonRecord): string {
  return stepsLine(stepsOf(args), browserStep, isRiskyBrowserStep, MAX_BROWSER_LINE)
}

/** The same for `desktop_act`, with a line each for new programs and for the use of the mouse. */
export function describeDesktopActions(args: JsonRecord): string {
  const apps = listOf(args._newApps).map(worded).filter(Boolean)
  const lines = [
    apps.length > 0 && `Allow Pelmora to use ${inOneLine(apps.join(", "))} in this chat?`,
    args.allow_mouse && "It may use your mouse and keyboard (move the mouse or press Esc to stop).",
    stepsLine(stepsOf(args), desktopStep, isRiskyDesktopStep, MAX_DESKTOP_LINE),
  ]
  return lines.filter(Boolean).join("\n")
}

/** Steps that send or delete come first when the cut would hide them. */
function stepsLine(
  steps: readonly Step[],
  describe: (step: Step) => string,
  isRisky: (step: Step, label: string) => boolean,
  most: number,
): string {
  const textOf = (step: Step) => inOneLine(describe(step))
  const line = steps.map(textOf).join(" → ")
  const shown = line.slice(0, most)
  if (shown === line) return line
  const risky = steps.filter((step) => isRisky(step, step.label)).map(textOf)
  const hidden = [...new Set(risky)].filter((text) => !shown.includes(text)).join(" → ")
  return hidden ? `${hidden.slice(0, most / 2)} … ${line}`.slice(0, most) : shown
}

function browserStep(step: JsonRecord): string {
  const type = stepType(step) || "?"
  const target =
    markOf(step.mark, step.label) || firstOf(step.selector, step.match, step.text, step.key) || pointOf(step.x, step.y)
  if (type === "type" || type === "fill" || type === "keys") {
    const verb = type === "keys" ? "type (keystrokes)" : "type"
    const field = markOf(step.mark, step.label) || firstOf(step.selector, step.match) || "the field"
    return `${verb} "${worded(step.text ?? step.value).slice(0, 40)}" into ${field}${step.submit || step.enter ? " + submit" : ""}`
  }
  if (type === "drag") {
    const drop = markOf(step.to_mark) || firstOf(step.to_selector, step.to_text) || pointOf(step.to_x, step.to_y)
    return `drag ${target || "?"} → ${drop || "?"}`
  }
  return joined(actionVerb(type), target.slice(0, 60))
}

function desktopStep(step: JsonRecord): string {
  const type = stepType(step) || "?"
  const target =
    markOf(step.mark, step.label) ||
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
      return `open ${worded(step.path).slice(0, 60)}`
    case "drag": {
      const drop = markOf(step.to_mark) || firstOf(step.to_name) || pointOf(step.to_x, step.to_y)
      return `drag ${target || "?"} → ${drop || "?"}`
    }
    default:
      return `${joined(actionVerb(type), target.slice(0, 50))}${place}`
  }
}

/** Saved sign-ins are named instead of quoted. */
function typedText(text: string): string {
  if (!/\{\{\s*secret\s*:/i.test(text)) return `"${text.slice(0, 40)}"`
  return text
    .replace(/\{\{\s*secret\s*:\s*([\w-]{1,40})\s*\.\s*(?:user|username|email)\s*\}\}/gi, "your $1 username")
    .replace(/\{\{\s*secret\s*:\s*([\w-]{1,40})\s*\}\}/gi, "your saved $1 password")
    .trim()
    .slice(0, 60)
}

/** A text that is typed must not look like a line of the card, and its Enter is seen. */
const inOneLine = (text: string): string => text.replace(/\r\n|[\n\v\f\r\u0085\u2028\u2029]/g, "⏎")

type Step = JsonRecord & { readonly label: string }

/** Each with the `label` of its mark. */
const stepsOf = (args: JsonRecord): readonly Step[] =>
  listOf(args.actions)
    .map(recordOf)
    .map((step) => ({ ...step, label: markLabel(args, step) }))
const worded = (value: unknown): string => (value === undefined || value === null ? "" : String(value))
const firstOf = (...values: readonly unknown[]): string => values.map(worded).find(Boolean) ?? ""
const markOf = (mark: unknown, label?: unknown): string =>
  mark === undefined || mark === null ? "" : `#${mark}${label ? ` "${label}"` : ""}`
const pointOf = (x: unknown, y: unknown): string => (x === undefined || x === null ? "" : `(${x},${y})`)
const joined = (verb: string, target: string): string => (target ? `${verb} ${target}` : verb)
