import { setTimeout as wait } from "node:timers/promises"
import { messageOf } from "../../../common/failure.ts"
import { asText, type JsonRecord, listOf, recordOf } from "../../../common/json.ts"
import { type Control, listControls, operate } from "./controls.ts"
import { createScreenInput } from "./input.ts"
import { runTool } from "./runTool.ts"
import { findWindow } from "./windows.ts"

const MAX_STEPS = 12
const MAX_CONTROLS = 400

export interface StepsOptions {
  readonly window: string
  readonly allowMouse: boolean
  /** The controls of the latest picture or reading, which marks name. */
  readonly marked: readonly Control[]
  /** Fills in saved sign-ins; refuses one that belongs to another window. */
  readonly expand: (text: string, windowTitle: string) => string
  readonly open: (path: string) => Promise<boolean>
}

class NeedsMouse extends Error {
  constructor() {
    super("this needs the real mouse or keyboard, which allow_mouse has to permit")
  }
}

interface StepResult extends JsonRecord {
  readonly ok: boolean
}

/**
 * Carries out steps in programs: by what a program offers to assistive technology, which leaves mouse and keyboard to the
 * user, else by real input. The first failure ends the list, and so does the user's hand on the mouse.
 */
export async function runSteps(
  steps: unknown,
  options: StepsOptions,
): Promise<{ readonly results: readonly StepResult[]; readonly foregroundUsed: boolean }> {
  const input = createScreenInput()
  const results: StepResult[] = []
  let foregroundUsed = false
  let isOver = false

  for (const step of listOf(steps).slice(0, MAX_STEPS).map(recordOf)) {
    const action = asText(step.type)
    if (isOver) {
      results.push({ action, ok: false, skipped: true })
      continue
    }
    try {
      if (foregroundUsed && (await input.wasTaken())) {
        results.push({ action, ok: false, halted: true })
        isOver = true
        continue
      }
      results.push({ action, ok: true, ...(await run(action, step)) })
      await wait(Math.min(3000, Math.max(0, Number(step.after_ms ?? 120) || 0)))
    } catch (error) {
      results.push({ action, ok: false, error: messageOf(error) })
      isOver = true
    }
  }
  return { results, foregroundUsed }

  async function run(action: string, step: JsonRecord): Promise<JsonRecord> {
    const name = asText(step.window) || options.window
    const control = await findControl(step, name)
    const mayStayBehind = step.mode !== "foreground"
    const offers = (pattern: string) => mayStayBehind && control?.patterns.includes(pattern)

    switch (action) {
      case "click":
      case "invoke":
      case "toggle":
      case "select":
      case "expand":
        if (control && (offers("invoke") || offers("toggle")) && !listOf(step.modifiers).length) {
          await operate(control, "press")
          return { target: control.name }
        }
        return pointer(step, control, name, 1)
      case "double_click":
        return pointer(step, control, name, 2)
      case "triple_click":
        return pointer(step, control, name, 3)
      case "right_click":
      case "middle_click":
        return pointer({ ...step, button: action.split("_")[0] }, control, name, 1)
      case "type":
      case "paste":
      case "set_value":
        return write(step, control, name, offers("value") === true)
      case "copy":
        if (!control) throw new Error("copy needs a control to read from")
        return { text: (await operate(control, "read")).slice(0, Number(step.max_chars) || 20_000) }
      case "focus":
        if (!control) throw new Error("focus needs a control")
        await operate(control, "focus")
        return { target: control.name }
      case "open":
        if (!(await options.open(asText(step.path)))) throw new Error(`${asText(step.path)} could not be opened`)
        return {}
      case "wait":
        await wait(Math.min(30_000, Number(step.ms) || 1000))
        return {}
      case "hover":
        await takeInput(name)
        await input.move(...pointOf(step, control))
        return {}
      case "drag": {
        const { to_mark: mark, to_name: target, to_x: x, to_y: y } = step
        const drop = { ...(mark !== undefined && { mark }), ...(target !== undefined && { name: target }), x, y }
        const to = pointOf(drop, await findControl(drop, name))
        await takeInput(name)
        await input.drag(pointOf(step, control), to)
        return {}
      }
      case "mouse_down":
      case "mouse_up":
        await takeInput(name)
        if (control || step.x !== undefined) await input.move(...pointOf(step, control))
        await input.hold(action === "mouse_down")
        return {}
      case "press":
        await takeInput(name)
        await input.press(keyOf(step), Math.min(50, Math.max(1, Number(step.repeat) || 1)))
        return {}
      case "hold_key":
        await takeInput(name)
        await input.holdKey(keyOf(step), Math.min(10_000, Number(step.ms) || 500))
        return {}
      case "scroll":
        await takeInput(name)
        if (control || step.x !== undefined) await input.move(...pointOf(step, control))
        await input.scroll(asText(step.direction), Math.min(50, Math.max(1, Number(step.amount) || 3)))
        return {}
      default:
        throw new Error(`there is no step "${action}"`)
    }
  }

  async function pointer(step: JsonRecord, control: Control | undefined, window: string, count: number) {
    const point = pointOf(step, control)
    await takeInput(window)
    const button = step.button === "right" || step.button === "middle" ? step.button : "left"
    await input.click(...point, button, count, listOf(step.modifiers).map(asText))
    return { at: point }
  }

  async function write(step: JsonRecord, control: Control | undefined, window: string, isQuiet: boolean) {
    const title = (await findWindow(window))?.title ?? ""
    const text = options.expand(asText(step.text), title)
    const replaces = step.clear === true || step.type === "set_value"
    if (control && isQuiet) {
      const before = replaces || control.type === "password text" ? "" : await operate(control, "read")
      await operate(control, "write", before + text)
      if (step.submit) await (control.patterns.includes("invoke") ? operate(control, "press") : enter(window))
      return { target: control.name }
    }
    await takeInput(window)
    if (control) await input.click(control.x, control.y, "left", 1, [])
    if (replaces) await input.press("ctrl+a", 1)
    await input.type(text)
    if (step.submit) await enter(window)
    return {}
  }

  async function enter(window: string): Promise<void> {
    await takeInput(window)
    await input.press("Enter", 1)
  }

  /** From here on the user does without their mouse for a moment. */
  async function takeInput(window: string): Promise<void> {
    if (!options.allowMouse) throw new NeedsMouse()
    foregroundUsed = true
    const target = window ? await findWindow(window) : undefined
    if (target && !target.foreground) await runTool("wmctrl", ["-i", "-a", String(target.hwnd)])
  }

  async function findControl(step: JsonRecord, window: string): Promise<Control | undefined> {
    if (step.mark !== undefined && step.mark !== null) {
      const marked = options.marked[Number(step.mark)]
      if (!marked) throw new Error(`nothing is marked ${step.mark} — take a new screenshot`)
      return marked
    }
    const wanted = [step.name, step.name_contains, step.automation_id].map(asText).find(Boolean)
    if (!wanted) return undefined
    const place = await findWindow(window)
    const controls = place ? await listControls(place, MAX_CONTROLS) : []
    const role = asText(step.role).toLowerCase()
    const fitting = controls.filter(({ type }) => !role || type.includes(role))
    const found =
      fitting.find(({ name }) => name.toLowerCase() === wanted.toLowerCase()) ??
      (step.name_contains ? fitting.find(({ name }) => name.toLowerCase().includes(wanted.toLowerCase())) : undefined)
    if (!found) throw new Error(`no control is called "${wanted}"${place ? ` in ${place.title}` : ""}`)
    return found
  }
}

function pointOf({ x, y }: JsonRecord, control: Control | undefined): readonly [number, number] {
  if (control) return [control.x, control.y]
  if (Number.isFinite(Number(x)) && Number.isFinite(Number(y)) && x !== undefined) return [Number(x), Number(y)]
  throw new Error("this needs a `mark`, a `name` or x/y coordinates")
}

function keyOf({ key }: JsonRecord): string {
  if (!asText(key)) throw new Error("this needs a `key`")
  return asText(key)
}
