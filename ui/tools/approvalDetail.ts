import { asText, type JsonRecord } from "../../common/json.ts"
import { accessClassOf, isForeignTool, namedPaths } from "../../common/tools/access.ts"
import { describeBrowserActions, describeDesktopActions } from "../../common/tools/describeActions.ts"
import { describeArgument, longLast } from "../../common/tools/describeArguments.ts"
import { shownCommand } from "../../common/tools/risk.ts"
import { inOneLine } from "../../common/tools/visibleText.ts"
import { placeOf } from "./permissions.ts"

export interface CallSurroundings {
  readonly folder?: string
  /** What the user calls the thing with this id, or the document at this place. */
  readonly titleOf?: (id: string) => string | undefined
  /** The call puts a new file in the place of one that is there. */
  readonly replaces?: boolean
}

/** All that a call would do, in lines, as its approval card shows it: nothing is left out, and what is long comes last. */
export function approvalDetailLine(name: string, args: JsonRecord, around: CallSurroundings = {}): string {
  if (name === "browser_act") return describeBrowserActions(args)
  if (name === "desktop_act") return describeDesktopActions(args)
  const replaces = around.replaces ? ["Replaces the whole file"] : []
  const lines = [...pathLines(name, args, around), ...replaces, ...otherLines(name, args, around)]
  return longLast(lines).join("\n")
}

/** What a path is to the call, by the name of its argument. */
const pathLabels = new Map([
  ["path", ""],
  ["cwd", "in "],
  ["out", "to "],
  ["to", "to "],
  ["edits.from", "from "],
])

/** The real place of each path that a link leads elsewhere. */
function pathLines(name: string, args: JsonRecord, { folder = "", titleOf }: CallSurroundings): readonly string[] {
  const lines = namedPaths(name, args).map(({ argument, path }) => {
    const label = pathLabels.get(argument) ?? `${argument}: `
    const place = placeOf(args, path)
    if (place === null) return `${label}${inOneLine(path)} → a link that leads nowhere`
    const way = `${inOneLine(path)}${isAsWritten(path, place, args, folder) ? "" : ` → ${inOneLine(place)}`}`
    const title = titleOf?.(place)
    return label + (title ? `${inOneLine(title)} (${way})` : way)
  })
  return [...new Set(lines)]
}

function isAsWritten(path: string, place: string, args: JsonRecord, folder: string): boolean {
  const [start, rest] = path.startsWith("~") ? ["~", path.slice(1)] : [folder, `/${path}`]
  const plain = (text: string) =>
    text
      .replaceAll("\\", "/")
      .replace(/\/(?:\.?\/)+|\/\.?$/g, "/")
      .replace(/\/$/, "")
  return place === path || plain(place) === plain(`${placeOf(args, start) ?? start}${rest}`)
}

function otherLines(name: string, args: JsonRecord, { titleOf }: CallSurroundings): readonly string[] {
  if (name === "run_shell") {
    return [
      shownCommand(asText(args.command)),
      ...(asText(args.background) === "true" ? ["in the background, until Pelmora quits"] : []),
    ]
  }
  const told = namedPaths(name, args).map(({ argument }) => argument)
  // Where a call only reads, the user is asked about the place alone.
  if (told.length > 0 && accessClassOf(name, args) === "read") return []
  return Object.entries(args)
    .filter(([key, value]) => !isLeftOut(name, value) && !told.includes(key))
    .map(([key, value]) => {
      const title = typeof value === "string" ? titleOf?.(value) : undefined
      return key === "id" && title ? `“${inOneLine(title)}”` : describeArgument(key, value, title)
    })
}

/** Our own tools take null for an argument that is left out. The map holds the places of the paths. */
const isLeftOut = (name: string, value: unknown) =>
  value === undefined || (value === null && !isForeignTool(name)) || value instanceof Map
