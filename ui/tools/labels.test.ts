import { expect, test } from "vitest"
import { humanizeToolName } from "../../common/tools/humanize.ts"
import { toolDisplayNames, toolTrace, toolTraceLabel } from "./labels.ts"
import { noteServers } from "./serverNames.ts"

test.each([
  ["read_file", "Read file"],
  ["fetchURL", "Fetch URL"],
  ["HTMLToPDF", "HTML to PDF"],
  ["get_json_data", "Get JSON data"],
  ["mcp__drive__list_files", "List files (Drive)"],
  ["mcp__notion__search_pages", "Search pages (Notion)"],
  ["", "Tool"],
  ["__", "__"],
])("%s reads %s", (name, words) => expect(humanizeToolName(name)).toBe(words))

test("a server is called as the user calls it", () => {
  const tool = {
    name: "mcp__1igjat0__empty_list",
    description: "[MCP · 工作] Empties the list of work",
    parameters: {},
  }
  noteServers([{ type: "function", function: tool }])
  expect(toolTraceLabel(tool.name, {})).toBe("Empty list (工作)")
})

const todos = (...statuses: string[]) => ({ todos: statuses.map((status, n) => ({ content: `step ${n}`, status })) })

test.each([
  ["read_file", { path: "a.md" }, "Read file · a.md"],
  ["run_shell", { command: "x".repeat(90) }, `Run command · ${"x".repeat(70)}`],
  ["list_dir", { path: "." }, "List folder"],
  ["write_file", { path: "a.md", file_path: "b.md" }, "Write file · a.md"],
  ["brain_save", { title: "Payments", name: "Holiday" }, "Brain save · Payments"],
  ["ask_linked_chat", { chat: "Auditor", question: "When?" }, "Ask · Auditor"],
  ["grep", { pattern: "parse\\(", path: "src" }, "Search files · parse\\("],
  ["app__my_crm__find_lead", { query: "Acme" }, "My Crm · Find lead · Acme"],
  ["app__googledrive__find", {}, "Google Drive · Find"],
  ["app__provision", { action: "search", app: "slack" }, 'Set up app · look up "slack"'],
  ["agent_desktops", { action: "create", name: "Tests" }, "Starting an agent desktop · Tests"],
  ["todo_write", todos("completed", "pending", "pending"), "Task list · step 1"],
  ["todo_write", todos("completed", "completed"), "Task list · 2/2 done"],
  ["desktop_listen", {}, "Desktop listen · 10s"],
  ["sub_agents", { action: "spawn", tasks: [{}, {}] }, "Sub-agents · 2 tasks"],
  ["sub_agents", { action: "say", id: "scout" }, "Sub-agents · say scout"],
  [
    "browser_act",
    {
      actions: [
        { type: "click" },
        { type: "click" },
        { type: "click" },
        { type: "type" },
        { type: "press", key: "Enter" },
      ],
    },
    "Use page · click ×3 → type → press Enter",
  ],
])("the call %s %j reads %s", (name, args, label) => expect(toolTraceLabel(name, args)).toBe(label))

test("a call about more than its line has room for keeps all of it", () => {
  const command = `cat notes.md | ${"sort | ".repeat(20)}\nuniq`
  expect(toolTrace("run_shell", { command }).detail).toBe(command)
  expect(toolTrace("run_shell", { command: "ls" })).toEqual({ label: "Run command · ls" })
})

test("no display name can be taken for a label with a summary", () => {
  expect(Object.values(toolDisplayNames).filter((name) => name.includes(" · "))).toEqual([])
})
