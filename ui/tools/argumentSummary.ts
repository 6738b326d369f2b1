import { countOf } from "../../common/countOf.ts"
import { isRecord, type JsonRecord, listOf, recordOf } from "../../common/json.ts"
import { pathNamesOf } from "../../common/tools/access.ts"
import { actionVerb } from "../../common/tools/verbs.ts"

const telling = [
  "file_path",
  "path",
  "command",
  "pattern",
  "name",
  "query",
  "url",
  "skill",
  "description",
  "label",
  "workflow",
]

/** What is worth showing of a call's arguments beside its name; "" when nothing is. */
export function toolArgumentSummary(name: string, args: unknown): string {
  if (!isRecord(args)) return ""
  switch (name) {
    case "app__provision":
      return appRequest(args)
    case "todo_write":
    case "TodoWrite":
    case "update_plan":
      return currentTask(listOf(args.todos ?? args.plan).map(recordOf))
    case "browser_act":
      if (Array.isArray(args.actions)) return summarizeActionTypes(args.actions)
      break
    case "desktop_act":
      if (Array.isArray(args.actions))
        return `${args.allow_mouse ? "with the mouse: " : ""}${summarizeActionTypes(args.actions)}`
      break
    case "agent_desktops":
      return machineRequest(args)
    case "desktop_screenshot":
    case "desktop_read":
      return shown(args.window)
    case "sub_agents":
      return agentRequest(args)
    // What these do not have would take the place of what they do.
    case "run_shell":
      return shown(args.command)
    case "brain_save":
    case "cloud_write":
    case "upload_library_doc":
      return shown(args.title || args.id)
    case "schedule_app":
    case "set_up_app_space":
      return shown(args.document)
    case "ask_linked_chat":
      return shown(args.chat)
    case "grep":
      return shown(args.pattern)
    case "desktop_listen":
      return `${Math.round(Number(args.seconds) || 10)}s`
  }
  const fields = pathNamesOf(name)?.length ? ["path"] : telling
  // The working folder itself tells nothing.
  return fields.map((field) => shown(args[field])).find((text) => text !== "" && text !== ".") ?? ""
}

/** A list of steps in a few words: "click ×3 → type → press Enter". */
function summarizeActionTypes(actions: readonly unknown[]): string {
  const chain: { text: string; times: number }[] = []
  for (const action of actions.map(recordOf)) {
    const type = shown(action.type)
    if (!type) continue
    const key = type === "press" || type === "hold_key" ? shown(action.key).slice(0, 14) : ""
    const text = key ? `${actionVerb(type)} ${key}` : actionVerb(type)
    const last = chain.at(-1)
    if (last?.text === text) last.times++
    else chain.push({ text, times: 1 })
  }
  return chain.map(({ text, times }) => (times > 1 ? `${text} ×${times}` : text)).join(" → ")
}

function appRequest(args: JsonRecord): string {
  const app = shown(args.app)
  if (args.action === "list") return "apps already set up"
  if (args.action === "search") return app ? `look up "${app}"` : "look up an app"
  return `make ${app || "an app"} available to connect`
}

function currentTask(tasks: readonly JsonRecord[]): string {
  if (tasks.length === 0) return ""
  const current =
    tasks.find((task) => task.status === "in_progress") ?? tasks.find((task) => task.status !== "completed")
  return current ? shown(current.content || current.step).trim() : `${tasks.length}/${tasks.length} done`
}

function machineRequest(args: JsonRecord): string {
  const action = shown(args.action)
  if (action === "create") return shown(args.name).trim()
  if (action === "stop") return shown(args.id).trim()
  return action === "" || action === "list" ? "" : actionVerb(action)
}

function agentRequest(args: JsonRecord): string {
  const tasks = listOf(args.tasks).length
  if (args.action === "spawn") return countOf(tasks, "task")
  return [shown(args.action), shown(args.id)].filter(Boolean).join(" ")
}

const shown = (value: unknown): string =>
  value === undefined || value === null || value === false
    ? ""
    : typeof value === "object"
      ? JSON.stringify(value)
      : String(value)
