import type { ToolStep } from "../../common/records/tools.ts"
import { humanizeToolName } from "../../common/tools/humanize.ts"
import { toolNamePrefix } from "../../common/tools/serverTools.ts"
import { inOneLine } from "../../common/tools/visibleText.ts"
import { connectorName } from "../models/connectors.ts"
import { toolArgumentSummary } from "./argumentSummary.ts"
import { serverOf } from "./serverNames.ts"

/** Only names whose own words would read badly. None may hold " · ", which parts a label from its summary. */
export const toolDisplayNames: Readonly<Record<string, string>> = {
  app__provision: "Set up app",
  ask_linked_chat: "Ask",
  browser_act: "Use page",
  browser_close: "Close page",
  browser_open: "Open page",
  browser_read: "Read page",
  desktop_act: "Use desktop",
  edit_docx: "Edit Word file",
  fetch_url: "Fetch page",
  grep: "Search files",
  list_dir: "List folder",
  llm_block: "LLM block",
  make_dir: "Create folder",
  read_docx: "Read Word file",
  run_shell: "Run command",
  run_tools: "Run a tool script",
  run_workflow: "Workflow",
  sub_agent: "Sub-agent",
  sub_agent_block: "Sub-agents",
  sub_agents: "Sub-agents",
  synthesize: "Synthesize",
  todo_write: "Task list",
  wf_write: "Write",
  write_docx: "Write Word file",
  write_pptx: "Write presentation",
  write_xlsx: "Write workbook",
}

const machineLabels: Readonly<Record<string, string>> = {
  create: "Starting an agent desktop",
  stop: "Stopping an agent desktop",
  list: "Checking the agent desktops",
}

export function toolDisplayName(name: string): string {
  if (Object.hasOwn(toolDisplayNames, name)) return toolDisplayNames[name]!
  const server = serverOf(name)
  if (server) return `${humanizeToolName(name.slice(toolNamePrefix(server).length))} (${server})`
  const [, app, tool] = /^app__(.+?)__(.+)$/.exec(name) ?? []
  return app && tool ? `${connectorName(app)} · ${humanizeToolName(tool)}` : humanizeToolName(name)
}

const SUMMARY_CHARS = 70
const DETAIL_CHARS = 4000

/** What the row of a call says: its line, and all that the call is about where that has more letters or lines. */
export function toolTrace(name: string, args: unknown): Pick<ToolStep, "label" | "detail"> {
  const label = toolTraceLabel(name, args)
  const summary = toolArgumentSummary(name, args)
  if (inOneLine(summary).length <= SUMMARY_CHARS && !summary.includes("\n")) return { label }
  return { label, detail: summary.length > DETAIL_CHARS ? `${summary.slice(0, DETAIL_CHARS)}…` : summary }
}

/** The line of one call in the transcript. */
export function toolTraceLabel(name: string, args: unknown): string {
  const action = name === "agent_desktops" ? String((args as { action?: unknown } | null)?.action ?? "") : ""
  const label = Object.hasOwn(machineLabels, action) ? machineLabels[action]! : toolDisplayName(name)
  const summary = inOneLine(toolArgumentSummary(name, args)).slice(0, SUMMARY_CHARS)
  return summary ? `${label} · ${summary}` : label
}
