import type { AgentMachineSetup } from "../../common/records/desktop.ts"
import type { ToolSchema } from "../../common/records/models.ts"
import { DESKTOP_STEPS } from "../../common/tools/riskySteps.ts"
import { choice, flag, list, number, record, text, toolSchema } from "../../common/tools/schema.ts"
import { machinesAreSandboxes } from "../state/machineKind.ts"

const where = text('"screen" (default) for the user\'s own desktop, else the id of one of your machines.')
const window = text("Part of the title of the window that is meant.")

const step = record({
  "type*": choice(Object.keys(DESKTOP_STEPS)),
  mark: number("A control by its number in the latest screenshot or reading."),
  name: text("A control by its exact name."),
  name_contains: text(),
  automation_id: text(),
  role: text("The control's type, beside its name."),
  window,
  x: number("Screen pixels, when nothing else finds the place."),
  y: number(),
  text: text("What to type, paste or set; for select, the entry to choose."),
  key: text('For press and hold_key, such as "Enter" or "Ctrl+S".'),
  repeat: number("For press: 1 to 50 times."),
  ms: number("For wait and hold_key."),
  modifiers: list(text(), "Keys to hold while clicking."),
  button: choice(["left", "right", "middle"]),
  clear: flag("Empty the field before typing."),
  submit: flag("Press Enter afterwards."),
  all: flag("For copy: everything in the control, not only what is selected."),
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

/** The desktop tools as one turn offers them: with the sign-ins that the user has saved and the state of the machines. */
export function buildDesktopToolSchemas(
  signInNames: readonly string[] = [],
  setup?: AgentMachineSetup | null,
): readonly ToolSchema[] {
  const notes: Readonly<Record<string, string>> = {
    desktop_act: savedSignInsNote(signInNames),
    agent_desktops: agentDesktopStatusNote(setup),
  }
  return desktopToolSchemas.map((schema) => {
    const note = notes[schema.function.name]
    if (!note) return schema
    return { ...schema, function: { ...schema.function, description: schema.function.description + note } }
  })
}

const PLACEHOLDER_RULES =
  'In a type, paste or set_value step write "{{secret:<name>}}" in `text` for the password, or "{{secret:<name>.user}}" for the username saved with it. The value is put in on the machine as the keys are pressed; it never reaches you, the transcript or the result. Use one only in the field it belongs to, the password box of the app or site it was saved for; never in a document, a search box, a message or anywhere else its value would stay on screen. A sign-in can be limited to one window, and using it elsewhere is refused.'

function savedSignInsNote(names: readonly string[]): string {
  if (names.length) {
    return ` SAVED SIGN-INS: the user has saved passwords you can use without seeing them — ${names.join(", ")}. ${PLACEHOLDER_RULES} When none of them fits the page, call \`request_sign_in\` for that service rather than guess or ask in writing.`
  }
  return ` SAVED SIGN-INS: none yet. When a login blocks the task, call \`request_sign_in\`: it shows the user a box to type into and gives you a name to use, never the password. Never ask the user to type a password into the chat. ${PLACEHOLDER_RULES}`
}

const MISSING: Readonly<Record<string, string>> = {
  hyperv: "Hyper-V is not turned on yet",
  image: "there is no Windows image to build machines from yet",
  signout: "Hyper-V is on, but the user has to sign out of Windows and back in to finish",
}

function agentDesktopStatusNote(setup: AgentMachineSetup | null | undefined): string {
  if (!setup) return ""
  const isSandbox = machinesAreSandboxes()
  if (setup.supported === false) {
    const reason = isSandbox
      ? setup.reason
      : "Hyper-V needs Windows Pro, Enterprise or Education, and this PC runs Home."
    return `\n\nSTATUS: unavailable on this PC — ${reason} Do not offer a machine or call this tool; work on the user's own screen.`
  }
  if (!setup.ready) {
    const missing = isSandbox ? "programs that machines need are not installed yet" : MISSING[setup.next ?? ""]
    return `\n\nSTATUS: NOT SET UP — ${missing ?? "it is not set up yet"}. Creating a machine fails until that is done. Do not try it, and do not walk the user through it in prose: call \`desktop_setup\`, which puts the set-up card in the chat and does the work. Everything on the user's own screen still works.`
  }
  const room = Number(setup.capacity) || 0
  const advice =
    room < 1
      ? "There is no free memory for another machine now, so one must be stopped first."
      : `Building one takes a few ${isSandbox ? "seconds" : "minutes"}, and the call comes back only when the desktop accepts input.`
  return `\n\nSTATUS: SET UP AND READY. ${Number(setup.running) || 0} running, room for ${room} more right now. Go straight to action "create", without calling "list" first and without telling the user that you are checking. ${advice}`
}
