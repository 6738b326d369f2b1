import type { DesktopSetup } from "../../common/bridge/desktop.ts"
import type { ToolSchema } from "../../common/records/models.ts"
import { desktopToolSchemas } from "../tools/desktop.ts"

/** The desktop tools as one turn offers them: with the sign-ins that the user has saved and the state of the machines. */
export function buildDesktopToolSchemas(
  signInNames: readonly string[] = [],
  setup?: DesktopSetup | null,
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

function agentDesktopStatusNote(setup: DesktopSetup | null | undefined): string {
  if (!setup) return ""
  if (setup.supported === false) {
    return "\n\nSTATUS: unavailable on this PC — Hyper-V needs Windows Pro, Enterprise or Education, and this PC runs Home. Do not offer a machine or call this tool; work on the user's own screen."
  }
  if (!setup.ready) {
    return `\n\nSTATUS: NOT SET UP — ${MISSING[setup.next ?? ""] ?? "it is not set up yet"}. Creating a machine fails until that is done. Do not try it, and do not walk the user through it in prose: call \`desktop_setup\`, which puts the set-up card in the chat and does the work. Everything on the user's own screen still works.`
  }
  const room = Number(setup.capacity) || 0
  const advice =
    room < 1
      ? "There is no free memory for another machine now, so one must be stopped first."
      : "Building one takes a few minutes, and the call comes back only when the desktop accepts input."
  return `\n\nSTATUS: SET UP AND READY. ${Number(setup.running) || 0} running, room for ${room} more right now. Go straight to action "create", without calling "list" first and without telling the user that you are checking. ${advice}`
}
