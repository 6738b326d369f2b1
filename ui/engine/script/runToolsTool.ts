import { text, toolSchema } from "../../../common/tools/schema.ts"

/** They need a turn of the model itself. */
const SCRIPT_EXCLUDED_TOOLS: readonly string[] = [
  "run_tools",
  "ask_user",
  "suggest_task",
  "todo_write",
  "view_artifact",
  "sub_agents",
  "corpus_extract",
  "run_workflow",
  "plan",
]

export function scriptToolNames(names: readonly string[]): string[] {
  return names.filter((name) => !SCRIPT_EXCLUDED_TOOLS.includes(name))
}

const example = `const entries = await tools.list_dir({ path: "src/lib" })
const hits = []
for (const file of entries) {
  if (!file.name.endsWith(".ts")) continue
  const source = await tools.read_file({ path: "src/lib/" + file.name })
  if (source.includes("TODO")) hits.push(file.name)
}
return hits`

export const RUN_TOOLS_SCHEMA = toolSchema(
  "run_tools",
  `Run a small JavaScript program that CALLS YOUR OTHER TOOLS, so that work of many steps happens in one call. Call a tool as tools.<name>({ ...args }): it returns the tool's result directly (parsed to an object when the tool answers with JSON) and THROWS on failure. Here nothing comes in pages unless you pass a limit: read_file returns a file's whole text as it is, without line numbers, and grep all matching lines, "" for none. Cells of a converted workbook read as they show there ("1234.5 €", "19.5%"), so take the number out of them before you calculate. \`return\` gives back the only thing you will see, so distil: return the ten matching filenames, not the forty files you read. log(...) records a line, and parallel(items, fn, limit) runs an iteration concurrently (default 4, max 12).

REACH FOR IT when the work is a program: sweeping many files or records, filtering a list down, the same edit across all matches, retrying until a build passes, any "for each X, do Y, and if Z then W" — especially when the intermediate data is large.

DO NOT use it for a single tool call, when you need to think between the steps, or whenever you would want to see each result and decide: a script cannot exercise judgement.

Every call that the script makes is gated by the chat's permission mode exactly as if you had called it yourself, so a script may pause for the user to approve a write. Supported: const/let, if/else, for, for...of, while, functions and arrow functions, try/catch/throw, template literals, destructuring, spread, and the usual array, string, Object, JSON, Math and Date functions (toISOString() gives UTC, where it may be another day than here: write a day with toLocaleDateString("sv-SE"); a mean of 3.85 may be 3.8499999999999996: round it with Math.round(Number((x * 10).toPrecision(12))) / 10). Not supported: classes, import/require, network or file access except through \`tools\`, and anything that reaches outside the sandbox.`,
  {
    "code*": text(`The program. Example:\n${example}`),
    description: text(
      'One short phrase naming what the script does, shown to the user in the tool trace, e.g. "scan src/lib for TODOs"',
    ),
  },
)
