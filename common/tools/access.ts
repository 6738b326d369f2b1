import { asText, type JsonRecord, listOf, parseJson, recordOf } from "../json.ts"
import type { ToolSchema } from "../records/models.ts"

/** What a call may change. The permission gate judges calls by it. */
export type AccessClass = "read" | "write" | "shell" | "exempt"

const namesByClass: Readonly<Record<AccessClass, readonly string[]>> = {
  read: [
    "brain_read",
    "brain_search",
    "browser_open",
    "browser_read",
    "cloud_list",
    "cloud_read",
    "convert_document",
    "desktop_listen",
    "desktop_read",
    "desktop_screenshot",
    "desktop_windows",
    "fetch_url",
    "grep",
    "inspect_pdf",
    "list_dir",
    "list_library",
    "read_app_data",
    "read_docx",
    "read_file",
    "read_memory",
    "read_pdf",
    "read_routine_runs",
    "search_memory",
    "view_artifact",
    "view_image",
    "web_search",
  ],
  write: [
    "agent_desktops",
    "brain_save",
    "browser_act",
    "cloud_write",
    "create_video",
    "delete_routine",
    "delete_workflow",
    "desktop_act",
    "edit_docx",
    "edit_file",
    "edit_pdf",
    "make_dir",
    "render_video",
    "run_routine",
    "save_dashboard",
    "save_document",
    "schedule_app",
    "set_up_app_space",
    "upload_library_doc",
    "upload_memory_note",
    "write_docx",
    "write_file",
    "write_pptx",
    "write_routine",
    "write_xlsx",
  ],
  shell: ["run_shell"],
  // They ask for themselves, change nothing of the user's, or are meant to work silently.
  exempt: [
    "ask_linked_chat",
    "ask_user",
    "autopilot_status",
    "browser_close",
    "corpus_extract",
    "desktop_setup",
    "plan",
    "request_sign_in",
    "rewrite_text",
    "run_tools",
    "run_workflow",
    "save_memory",
    "sub_agents",
    "suggest_task",
    "todo_write",
    "update_memory",
    "write_task",
  ],
}

/**
 * The arguments that the tool has. Others decide nothing, and on a card they would only hide what does. Tools that the
 * user is not asked about may understand more than they say.
 */
export function argumentsOfTool({ function: { name, parameters } }: ToolSchema, args: JsonRecord): JsonRecord {
  if (isForeignTool(name) || accessClassOf(name, args) === "exempt") return args
  const known = recordOf(parameters.properties)
  return Object.fromEntries(Object.entries(args).filter(([key]) => Object.hasOwn(known, key)))
}

const classByName = new Map<string, AccessClass>(
  (Object.keys(namesByClass) as AccessClass[]).flatMap((access) =>
    namesByClass[access].map((name) => [name, access] as const),
  ),
)

/** Whether the tool has a class of its own, instead of being exempt for want of one. */
export const hasAccessClass = (name: string): boolean => classByName.has(name) || isForeignTool(name)

export function accessClassOf(name: string, args: JsonRecord = {}): AccessClass {
  // It puts new files beside the sources; only a named target can replace something of the user's.
  if (name === "convert_document" && asText(args.out)) return "write"
  if (name === "create_workflow" && asText(args.id).trim()) return "write"
  if (name === "app__provision" && (args.action === "search" || args.action === "list")) return "read"
  if (isForeignTool(name)) return "write"
  return classByName.get(name) ?? "exempt"
}

/** Tools of connected apps and of servers that the user added. Whatever they are given reaches them. */
const isForeignTool = (name: string): boolean => name.startsWith("app__") || name.startsWith("mcp__")

const toolsWithPaths = new Set([
  "convert_document",
  "edit_docx",
  "edit_file",
  "edit_pdf",
  "grep",
  "inspect_pdf",
  "list_dir",
  "make_dir",
  "read_docx",
  "read_file",
  "read_pdf",
  "run_shell",
  "save_dashboard",
  "save_document",
  "view_image",
  "write_docx",
  "write_file",
  "write_pptx",
  "write_xlsx",
])

export const takesPaths = (name: string): boolean => toolsWithPaths.has(name)

/** The paths on this computer that a call names. What other tools call a path is their own affair. */
export function pathArguments(name: string, args: JsonRecord): readonly string[] {
  if (!takesPaths(name)) return []
  const edits = name === "edit_pdf" ? listOf(written(args.edits)).map((edit) => recordOf(written(edit)).from) : []
  return [args.path, args.out, args.cwd, ...edits].map(asText).filter(Boolean)
}

/** Models write a whole list as text now and then, and the tools understand it. */
const written = (value: unknown): unknown => (typeof value === "string" ? parseJson(value) : value)
