import { asText, type JsonRecord, listOf } from "../../common/json.ts"
import type { PermissionMode } from "../../common/records/tools.ts"
import { accessClassOf, namedPaths, onlyReads, pathArguments } from "../../common/tools/access.ts"
import { stepsOf } from "../../common/tools/describeActions.ts"
import { staysInside } from "../../common/tools/paths.ts"
import { permissionModeOf } from "../../common/tools/permissionModeOf.ts"
import { catastrophicPart } from "../../common/tools/risk.ts"
import { isRiskyBrowserStep, isRiskyDesktopStep } from "../../common/tools/riskySteps.ts"
import { getBridge } from "../bridge.ts"
import { resolveSteps } from "./resolveSteps.ts"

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

/**
 * The arguments of a call with what its text does not tell: where its paths really lead (`_places`), what can be read on
 * the controls that its steps mean (`_controls`), and the programs that they touch (`_apps`). Every call passes here before
 * it is judged, and no model can supply any of these.
 */
export async function withCallFacts(
  name: string,
  args: JsonRecord,
  folder: string | null | undefined,
  { chatId = "", given = [] }: { readonly chatId?: string; readonly given?: readonly string[] } = {},
): Promise<JsonRecord> {
  if (name === "browser_act" || name === "desktop_act") {
    const { controls, apps } = await resolveSteps(name, args, chatId)
    return { ...args, _controls: controls, _apps: apps }
  }
  const named = pathArguments(name, args)
  if (!folder || !named.length) return args
  const needed = [folder, "~", ...named]
  const others = [...readableFolders, ...given]
  const paths = [...needed, ...others]
  const places = (await getBridge()?.realPlaces?.(folder, needed, others)) ?? paths
  return { ...args, _places: new Map(paths.map((path, index) => [path, places[index] ?? null])) }
}

/**
 * Whether a call runs at once, asks the user with a card, or is refused. `given`: what the user has put into the chat.
 * `changeable`: files that they have let the agent change, by their places.
 */
export function decideToolPermission(
  mode: unknown,
  name: string,
  args: JsonRecord,
  folder: string | null | undefined,
  given?: readonly string[],
  changeable?: readonly string[],
): "allow" | "card" | "block" {
  const rule = permissionModeOf(mode)
  const access = accessClassOf(name, args)
  if (rule === "bypass" || access === "exempt") return "allow"
  if (access === "write" && rule === "plan") return "block"
  if (touchesOutsideFolder(name, args, folder, given, changeable)) return "card"
  if (access === "read") return "allow"
  return rule === "auto" && !needsApprovalInAuto(name, args) ? "allow" : "card"
}

/**
 * The same where no card can be shown: what would ask is refused, or an agent would have done by others what the user
 * has just declined.
 */
export async function scriptToolPermission(
  mode: unknown,
  name: string,
  args: JsonRecord,
  folder: string | null | undefined,
  given: readonly string[] = [],
  caller = "",
): Promise<"allow" | "unasked"> {
  const facts = await withCallFacts(name, args, folder, { chatId: caller, given })
  return decideToolPermission(mode, name, facts, folder, given) === "allow" ? "allow" : "unasked"
}

/** Calls that ask even in "auto". The gate puts `_newApps` on every `desktop_act`, so that no model can supply it. */
export function needsApprovalInAuto(name: string, args: JsonRecord): boolean {
  switch (name) {
    case "delete_workflow":
    case "delete_routine":
      return true
    // The steps of one that is there already would be gone like a deleted one.
    case "create_workflow":
      return accessClassOf(name, args) === "write" && listOf(args.steps).length > 0
    case "write_routine":
      return Boolean(asText(args.id).trim() && (args.prompt || args.first_prompt))
    case "run_shell":
      return catastrophicPart(asText(args.command)) !== undefined
    case "desktop_act":
      return listOf(args._newApps).length > 0 || stepsOf(args).some((step) => isRiskyDesktopStep(step, step._control))
    case "browser_act":
      return stepsOf(args).some((step) => isRiskyBrowserStep(step, step._control))
    default:
      return false
  }
}

let readableFolders: readonly string[] = []

/** Folders of the application itself that a tool may read without asking. */
export function setReadableFolders(folders: readonly string[]): void {
  readableFolders = folders.filter(Boolean)
}

/** Whether a path that a host tool is given leaves the working folder. */
export const touchesOutsideFolder = (...call: Parameters<typeof outsidePaths>): boolean =>
  outsidePaths(...call).length > 0

/** The paths of a call that leave the working folder. Files and folders in `given` may be read. */
export function outsidePaths(
  name: string,
  args: JsonRecord,
  folder: string | null | undefined,
  given: readonly string[] = [],
  changeable: readonly string[] = [],
): readonly string[] {
  if (!folder) return []
  const liesIn = (open: string, place: string) => staysInside(placeOf(args, open) ?? open, place)
  const outside = namedPaths(name, args).filter(({ argument, path }) => {
    const place = placeOf(args, path)
    if (place === null) return true
    if (liesIn(folder, place) || changeable.includes(place)) return false
    const readable = onlyReads(name, args, argument) && isAbsolute(place) ? [...readableFolders, ...given] : []
    return !readable.some((open) => liesIn(open, place))
  })
  return outside.map(({ path }) => path)
}

/** The places of the files that a call changes. */
export const placesChangedBy = (name: string, args: JsonRecord): readonly string[] =>
  accessClassOf(name, args) === "write"
    ? namedPaths(name, args).flatMap(({ argument, path }) =>
        onlyReads(name, args, argument) ? [] : (placeOf(args, path) ?? []),
      )
    : []

/** The same question for a call that has not passed `withCallFacts`. */
export async function leadsOutsideFolder(name: string, args: JsonRecord, folder: string): Promise<boolean> {
  return touchesOutsideFolder(name, await withCallFacts(name, args, folder), folder)
}

/** Null: a link that leads nowhere, so that whoever writes through it decides where. */
export function placeOf({ _places: places }: JsonRecord, path: string): string | null {
  return places instanceof Map && places.has(path) ? places.get(path) : path
}

const isAbsolute = (path: string): boolean => /^(?:[\\/]|[a-z]:)/i.test(path)
