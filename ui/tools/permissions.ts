import { isRecord, type JsonRecord, listOf, recordOf, textOf } from "../../common/json.ts"
import { PERMISSION_MODES, type PermissionMode } from "../../common/records/tools.ts"
import { accessClassOf, pathArguments } from "../../common/tools/access.ts"
import { staysInside } from "../../common/tools/paths.ts"
import { catastrophicPart, isRiskyControl } from "../../common/tools/risk.ts"
import { describeBrowserActions, describeDesktopActions } from "./describeActions.ts"

export const permissionModeLabels: Readonly<Record<PermissionMode, string>> = {
  auto: "Auto",
  readonly: "Read-only",
  bypass: "Full access",
  review: "Review all",
  plan: "Plan first",
}

export const PLAN_MODE_DENIAL =
  "ERROR: This chat is in Plan-first mode, so this change was refused. Do not look for another way to make it. " +
  "Go on researching with the reading tools, then call `plan` with the whole plan. " +
  "Once the user approves it you can make changes."

/** Takes a chat or a mode. One that is unset or unknown is "auto". */
export function permissionModeOf(chatOrMode: unknown): PermissionMode {
  const mode = isRecord(chatOrMode) ? chatOrMode.permissionMode : chatOrMode
  return PERMISSION_MODES.find((known) => known === mode) ?? "auto"
}

/** Whether a call runs at once, asks the user with a card, or is refused. `given`: what the user has put into the chat. */
export function decideToolPermission(
  mode: unknown,
  name: string,
  args: JsonRecord,
  folder: string | null | undefined,
  given?: readonly string[],
): "allow" | "card" | "block" {
  const rule = permissionModeOf(mode)
  const access = accessClassOf(name, args)
  if (rule === "bypass" || access === "exempt") return "allow"
  if (access === "write" && rule === "plan") return "block"
  if (touchesOutsideFolder(name, args, folder, given)) return "card"
  if (access === "read") return "allow"
  return rule === "auto" && !needsApprovalInAuto(name, args) ? "allow" : "card"
}

/** The same where no card can be shown. */
export function scriptToolPermission(
  mode: unknown,
  name: string,
  args: JsonRecord,
  folder: string | null | undefined,
): "allow" | "deny" {
  const access = accessClassOf(name, args)
  if (access === "read" || access === "exempt") return "allow"
  return decideToolPermission(mode, name, args, folder) === "allow" ? "allow" : "deny"
}

/** Calls that ask even in "auto". The gate puts `_newApps` on every `desktop_act`, so that no model can supply it. */
export function needsApprovalInAuto(name: string, args: JsonRecord): boolean {
  switch (name) {
    case "delete_workflow":
    case "delete_routine":
      return true
    case "run_shell":
      return catastrophicPart(textOf(args.command)) !== undefined
    case "desktop_act":
      return listOf(args._newApps).length > 0 || stepsOf(args).some(isRiskyDesktopStep)
    case "browser_act":
      return stepsOf(args).some(isRiskyBrowserStep)
    default:
      return false
  }
}

let readableFolders: readonly string[] = []

/** Folders of the application itself that a tool may read without asking. */
export function setReadableFolders(folders: readonly string[]): void {
  readableFolders = folders.filter(Boolean)
}

/** Whether a path that a host tool is given leaves the working folder. Files and folders in `given` may be read. */
export function touchesOutsideFolder(
  name: string,
  args: JsonRecord,
  folder: string | null | undefined,
  given: readonly string[] = [],
): boolean {
  if (!folder) return false
  const isRead = accessClassOf(name, args) === "read"
  // A document is converted into a new file beside it, which is more than the user has asked for.
  const readable = isRead ? [...readableFolders, ...(name === "convert_document" ? [] : given)] : []
  return pathArguments(name, args).some(
    (path) => !staysInside(folder, path) && !readable.some((open) => isAbsolute(path) && staysInside(open, path)),
  )
}

const DETAIL_LENGTH = 400

/** What an approval card says of a call. */
export function approvalDetailLine(name: string, args: JsonRecord): string {
  if (name === "browser_act") return describeBrowserActions(args)
  if (name === "desktop_act") return describeDesktopActions(args)
  if (name === "run_shell") return commandLine(textOf(args.command))
  const subject = [args.path, args.url, args.name, args.workflow_id, args.routine_id].map(textOf).find(Boolean)
  if (subject && !name.startsWith("app__") && !name.startsWith("mcp__")) return subject
  return Object.keys(args).length > 0 ? JSON.stringify(args).slice(0, DETAIL_LENGTH) : ""
}

/** The dangerous part comes first when the cut would hide it. */
function commandLine(command: string): string {
  const shown = command.slice(0, DETAIL_LENGTH)
  const danger = catastrophicPart(command)
  if (danger === undefined || catastrophicPart(shown) !== undefined) return shown
  return `${danger.slice(0, DETAIL_LENGTH / 2)} … ${command}`.slice(0, DETAIL_LENGTH)
}

const pressing = new Set(["click", "double_click", "invoke", "press", "select"])

function isRiskyDesktopStep(step: JsonRecord): boolean {
  const type = stepType(step)
  const acts = pressing.has(type) || ((type === "type" || type === "set_value") && Boolean(step.submit))
  return acts && namesRisk(step.name, step.name_contains, step.automation_id, step.key)
}

function isRiskyBrowserStep(step: JsonRecord): boolean {
  const type = stepType(step)
  const submits = Boolean(step.submit || step.enter)
  const acts =
    type === "click" || type === "press" || type === "key" || ((type === "type" || type === "fill") && submits)
  return acts && namesRisk(step.text, step.match, step.selector, step.key)
}

/** Read as the host reads it, so that no other spelling gets a step past the user. */
const stepType = (step: JsonRecord): string =>
  textOf(step.type || step.action)
    .toLowerCase()
    .replaceAll("-", "_")
const namesRisk = (...controls: readonly unknown[]): boolean => controls.map(textOf).some(isRiskyControl)
const stepsOf = (args: JsonRecord): readonly JsonRecord[] => listOf(args.actions).map(recordOf)
const isAbsolute = (path: string): boolean => /^(?:[\\/]|[a-z]:)/i.test(path)
