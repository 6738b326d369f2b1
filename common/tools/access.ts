import { asText, isRecord, type JsonRecord, listOf, parseJson, recordOf } from "../json.ts"
import type { ToolSchema } from "../records/models.ts"
import { asDescribed } from "./arguments.ts"
import type { Parameter } from "./schema.ts"

/** What a call may change. The permission gate judges calls by it. */
export type AccessClass = "read" | "write" | "shell" | "exempt"

interface ToolRights {
  readonly may: AccessClass
  /** Names of arguments. "edits.from" is the `from` of each of the `edits`. */
  readonly paths?: readonly string[]
  /** Those of the paths that the tool only reads, also when it changes something else. */
  readonly reads?: readonly string[]
}

/**
 * What each tool may do, and which of its arguments are paths on this computer: those outside the working folder are
 * asked about. Every tool of the host says so, with an empty list where it takes none.
 */
const rights: Readonly<Record<string, ToolRights>> = {
  brain_read: { may: "read" },
  brain_search: { may: "read" },
  browser_open: { may: "read" },
  browser_read: { may: "read" },
  cloud_list: { may: "read", paths: [] },
  cloud_read: { may: "read", paths: [] },
  convert_document: { may: "read", paths: ["path", "out"], reads: ["path"] },
  desktop_listen: { may: "read" },
  desktop_read: { may: "read" },
  desktop_screenshot: { may: "read" },
  desktop_windows: { may: "read" },
  fetch_url: { may: "read", paths: [] },
  grep: { may: "read", paths: ["path"] },
  inspect_pdf: { may: "read", paths: ["path"] },
  list_dir: { may: "read", paths: ["path"] },
  list_library: { may: "read", paths: [] },
  read_app_data: { may: "read" },
  read_docx: { may: "read", paths: ["path"] },
  read_file: { may: "read", paths: ["path"] },
  read_memory: { may: "read", paths: [] },
  read_pdf: { may: "read", paths: ["path"] },
  read_routine_runs: { may: "read" },
  search_memory: { may: "read", paths: [] },
  view_artifact: { may: "read" },
  view_image: { may: "read", paths: ["path"] },
  web_search: { may: "read" },
  agent_desktops: { may: "write" },
  brain_save: { may: "write" },
  browser_act: { may: "write" },
  cloud_write: { may: "write", paths: [] },
  create_video: { may: "write", paths: [] },
  delete_routine: { may: "write" },
  delete_workflow: { may: "write" },
  desktop_act: { may: "write" },
  edit_docx: { may: "write", paths: ["path"] },
  edit_file: { may: "write", paths: ["path"] },
  edit_pdf: { may: "write", paths: ["path", "edits.from"], reads: ["edits.from"] },
  make_dir: { may: "write", paths: ["path"] },
  render_video: { may: "write", paths: [] },
  run_routine: { may: "write" },
  save_dashboard: { may: "write", paths: ["path"], reads: ["path"] },
  save_document: { may: "write", paths: ["path"], reads: ["path"] },
  schedule_app: { may: "write" },
  set_up_app_space: { may: "write" },
  upload_library_doc: { may: "write" },
  upload_memory_note: { may: "write" },
  write_docx: { may: "write", paths: ["path"] },
  write_file: { may: "write", paths: ["path"] },
  write_pptx: { may: "write", paths: ["path"] },
  write_routine: { may: "write" },
  write_xlsx: { may: "write", paths: ["path"] },
  run_shell: { may: "shell", paths: ["cwd"] },
  // They ask for themselves, change nothing of the user's, or are meant to work silently.
  arrange_workspace: { may: "exempt" },
  ask_linked_chat: { may: "exempt" },
  ask_user: { may: "exempt" },
  autopilot_status: { may: "exempt" },
  browser_close: { may: "exempt" },
  change_setting: { may: "exempt" },
  close_targets: { may: "exempt" },
  corpus_extract: { may: "exempt" },
  create_workflow: { may: "exempt" },
  desktop_setup: { may: "exempt" },
  focus_target: { may: "exempt" },
  link_chats: { may: "exempt" },
  list_models: { may: "exempt" },
  list_routines: { may: "exempt" },
  list_targets: { may: "exempt" },
  list_workflows: { may: "exempt" },
  manage_chats: { may: "exempt" },
  manage_groups: { may: "exempt" },
  manage_library: { may: "exempt" },
  manage_projects: { may: "exempt" },
  move_chats: { may: "exempt" },
  navigate: { may: "exempt" },
  plan: { may: "exempt" },
  read_chat: { may: "exempt" },
  read_events: { may: "exempt" },
  read_library: { may: "exempt" },
  read_targets: { may: "exempt" },
  rename_target: { may: "exempt" },
  request_sign_in: { may: "exempt" },
  rewrite_text: { may: "exempt" },
  run_tools: { may: "exempt" },
  run_workflow: { may: "exempt" },
  save_memory: { may: "exempt", paths: [] },
  schedule_workflow: { may: "exempt" },
  search_conversations: { may: "exempt" },
  send_to_targets: { may: "exempt" },
  set_chat_config: { may: "exempt" },
  spawn_chats: { may: "exempt" },
  spawn_terminals: { may: "exempt" },
  sub_agents: { may: "exempt" },
  suggest_task: { may: "exempt" },
  todo_write: { may: "exempt" },
  update_memory: { may: "exempt", paths: [] },
  workspace_map: { may: "exempt" },
  write_task: { may: "exempt" },
}

const rightsOf = new Map(Object.entries(rights))

/**
 * The arguments that the tool has. Others decide nothing, and on a card they would only hide what does. Tools that the
 * user is not asked about may understand more than they say.
 */
export function argumentsOfTool({ function: { name, parameters } }: ToolSchema, given: JsonRecord): JsonRecord {
  if (isForeignTool(name)) return given
  const args = recordOf(asDescribed(parameters as unknown as Parameter, given))
  if (accessClassOf(name, args) === "exempt") return args
  const known = recordOf(parameters.properties)
  return Object.fromEntries(Object.entries(args).filter(([key]) => Object.hasOwn(known, key)))
}

/** Whether the tool has a class of its own, instead of being exempt for want of one. */
export const hasAccessClass = (name: string): boolean => rightsOf.has(name) || isForeignTool(name)

export function accessClassOf(name: string, args: JsonRecord = {}): AccessClass {
  // It puts new files beside the sources; only a named target can replace something of the user's.
  if (name === "convert_document" && asText(args.out)) return "write"
  if (name === "create_workflow" && asText(args.id).trim()) return "write"
  if (name === "app__provision" && (args.action === "search" || args.action === "list")) return "read"
  if (isForeignTool(name)) return "write"
  return rightsOf.get(name)?.may ?? "exempt"
}

/** Tools of connected apps and of servers that the user added. Whatever they are given reaches them. */
export const isForeignTool = (name: string): boolean => name.startsWith("app__") || name.startsWith("mcp__")

/** Which arguments of a tool are paths. Undefined: nobody has said so. */
export const pathNamesOf = (name: string): readonly string[] | undefined => rightsOf.get(name)?.paths

/** The paths on this computer that a call names. What other tools call a path is their own affair. */
export const pathArguments = (name: string, args: JsonRecord): readonly string[] =>
  namedPaths(name, args).map(({ path }) => path)

/** The same, each with the name of its argument. */
export function namedPaths(name: string, args: JsonRecord): readonly { argument: string; path: string }[] {
  return (pathNamesOf(name) ?? []).flatMap((argument) =>
    textsAt(args, argument.split("."))
      .filter(Boolean)
      .map((path) => ({ argument, path })),
  )
}

function textsAt(value: unknown, [name, ...inner]: readonly string[]): readonly string[] {
  if (name === undefined) return [asText(value)]
  const found = recordOf(written(value))[name]
  return inner.length ? listOf(written(found)).flatMap((item) => textsAt(item, inner)) : [asText(found)]
}

/** Whether a call leaves what lies at this path as it is. */
export const onlyReads = (name: string, args: JsonRecord, argument: string): boolean =>
  accessClassOf(name, args) === "read" || rightsOf.get(name)?.reads?.includes(argument) === true

/** The arguments of a call with other paths in them. */
export const withPaths = (name: string, args: JsonRecord, change: (path: string) => string): JsonRecord =>
  (pathNamesOf(name) ?? []).reduce((changed, argument) => changedAt(changed, argument.split("."), change), args)

function changedAt(args: JsonRecord, [name = "", ...inner]: readonly string[], change: (path: string) => string) {
  const found = inner.length ? written(args[name]) : args[name]
  if (typeof found === "string") return { ...args, [name]: change(found) }
  if (!Array.isArray(found)) return args
  return { ...args, [name]: found.map((item): unknown => (isRecord(item) ? changedAt(item, inner, change) : item)) }
}

/** Models write a whole list as text now and then, and the tools understand it. */
const written = (value: unknown): unknown => (typeof value === "string" ? parseJson(value) : value)
