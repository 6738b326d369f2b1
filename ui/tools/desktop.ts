import type { HostBridge } from "../../common/bridge.ts"
import { type JsonRecord, listOf, recordOf, textOf } from "../../common/json.ts"
import type { ToolSchema } from "../../common/records/models.ts"
import { choice, flag, list, number, record, text, toolSchema } from "../../common/tools/schema.ts"

const where = text('"screen" (default) for the user\'s own desktop, else the id of one of your machines.')
const window = text("Part of the title of the window that is meant.")

const step = record({
  "type*": choice([
    "click",
    "double_click",
    "triple_click",
    "right_click",
    "middle_click",
    "hover",
    "drag",
    "mouse_down",
    "mouse_up",
    "type",
    "paste",
    "copy",
    "press",
    "hold_key",
    "scroll",
    "invoke",
    "set_value",
    "toggle",
    "select",
    "expand",
    "focus",
    "open",
    "wait",
  ]),
  mark: number("A control by its number in the latest screenshot or reading."),
  name: text("A control by its exact name."),
  name_contains: text(),
  automation_id: text(),
  role: text("The control's type, beside its name."),
  window,
  x: number("Screen pixels, when nothing else finds the place."),
  y: number(),
  text: text("What to type, paste or set."),
  key: text('For press and hold_key, such as "Enter" or "Ctrl+S".'),
  repeat: number("For press: 1 to 50 times."),
  ms: number("For wait and hold_key."),
  modifiers: list(text(), "Keys to hold while clicking."),
  button: choice(["left", "right", "middle"]),
  clear: flag("Empty the field before typing."),
  submit: flag("Press Enter afterwards."),
  all: flag("For copy: everything in the control."),
  max_chars: number("For copy. Default 20000."),
  direction: choice(["up", "down", "left", "right"], "For scroll."),
  amount: number("For scroll: notches. Default 3."),
  to_mark: number("For drag: where to drop."),
  to_name: text(),
  to_x: number(),
  to_y: number(),
  path: text("For open: a program, file or address."),
  mode: choice(["auto", "background", "foreground"], "Whether the mouse may be needed. Default auto."),
  after_ms: number("Pause after the step. Default 120."),
})

export const desktopToolSchemas: readonly ToolSchema[] = [
  toolSchema(
    "desktop_screenshot",
    "See the user's screen, or one of your own machines (`where`). Controls are numbered; act by `mark`.",
    {
      where,
      window,
      monitor: number("Index of the monitor, 0 first."),
      region: list(number(), "[x0, y0, x1, y1] in screen pixels, to see a part in full detail."),
      marks: flag("Number the controls. Default true, false for a region."),
      max_width: number("Default 1400."),
    },
  ),
  toolSchema(
    "desktop_listen",
    "Record what the computer is playing and listen to it. It does not record the microphone.",
    { where, seconds: number("1 to 120. Default 10.") },
  ),
  toolSchema("desktop_windows", "List the open windows.", { where }),
  toolSchema("desktop_read", "List a window's controls without a picture.", {
    where,
    window,
    query: text("Only controls whose name holds this."),
    max: number("Default 150."),
  }),
  toolSchema(
    "desktop_act",
    "Do up to 12 steps in programs. They run in the background where possible; set allow_mouse only after telling the user why you need their mouse. The user can stop you at any time.",
    {
      where,
      "actions*": list(step, "At most 12 steps, done in order."),
      allow_mouse: flag("Let the steps use the user's mouse and keyboard. Default false."),
      window,
      screenshot: flag("Default true."),
    },
  ),
  toolSchema(
    "agent_desktops",
    "List, start or stop your own disposable machines, to work without taking the user's screen.",
    {
      "action*": choice(["list", "create", "stop"]),
      name: text("For create: what the machine is for."),
      id: text("For stop."),
    },
  ),
]

export const DESKTOP_MARKS_NOTE =
  "The screenshot follows as an image; the numbers on it are the `marks` listed here. Look at it before deciding, and act by `mark`."
export const CHROME_ACCESSIBILITY_NOTE =
  'The page in this browser window is not open to automation, only its toolbar and tabs are: Chrome keeps pages hidden unless accessibility is switched on. You can still drive the page by screen coordinates with the mouse (allow_mouse). For actions in the background, ask the user once to open chrome://accessibility and tick "Native accessibility API support", or to add --force-renderer-accessibility to Chrome\'s shortcut. Then take a new screenshot.'

type Desktop = HostBridge["desktop"]

export const hasDesktopBridge = (desktop: Desktop): boolean =>
  typeof desktop?.screenshot === "function" && typeof desktop.act === "function"

/** Whether a call is meant for one of the agent's own machines. */
export function isAgentDesktopTarget(args: JsonRecord): boolean {
  const place = textOf(args.where).trim()
  return place !== "" && place !== "screen"
}

/** The programs that a `desktop_act` would touch; none when the host cannot tell. */
export async function resolveTouchedApps(
  args: JsonRecord,
  desktop: Desktop,
): Promise<readonly { readonly process: string }[]> {
  try {
    const answer = await desktop?.resolve?.({ actions: args.actions, window: args.window })
    if (!answer?.ok) return []
    return listOf(answer.apps).flatMap((app) => {
      const process = textOf(recordOf(app).process)
      return process ? [{ process }] : []
    })
  } catch {
    return []
  }
}

/** What the model reads of a capture beside the picture. */
export function desktopScreenshotSummary(capture: JsonRecord) {
  const foreground = recordOf(capture.foreground)
  const { webTree } = capture
  return {
    area: capture.area,
    image: [capture.width, capture.height],
    scale: capture.scale,
    foreground: capture.foreground ? { title: foreground.title, app: foreground.process } : null,
    marked_window: textOf(recordOf(capture.markedWindow).title) || null,
    marks: compactUiElements(capture.marks),
    ...(webTree && webTree !== "n/a" ? { page_tree: webTree } : {}),
  }
}

const clickPatterns = ["invoke", "toggle", "selectionitem", "expandcollapse"]

/** The controls of a window, with nothing in them that says nothing. */
export function compactUiElements(controls: unknown): readonly JsonRecord[] {
  return listOf(controls)
    .map(recordOf)
    .map(({ n, type, name, id, value, checked, enabled, x, y, patterns }) => {
      const known = listOf(patterns)
      const background = [
        ...(clickPatterns.some((pattern) => known.includes(pattern)) ? ["click"] : []),
        ...(known.includes("value") ? ["type"] : []),
      ]
      return {
        n,
        type,
        name,
        ...(id ? { id } : {}),
        ...(value === undefined || value === null ? {} : { value }),
        ...(checked === undefined || checked === null ? {} : { checked }),
        ...(enabled === false ? { disabled: true } : {}),
        at: [x, y],
        ...(background.length > 0 ? { background } : {}),
      }
    })
}
