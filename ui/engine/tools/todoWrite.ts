import { toolError } from "../../../common/tools/result.ts"
import { choice, list, record, text, toolSchema } from "../../../common/tools/schema.ts"
import { changeChat } from "../../state/changes.ts"
import { useAppStore } from "../../state/store.ts"
import { keptTodos, normalizeTodos, todoWriteResult } from "../fences/todoList.ts"
import type { PageTool } from "./pageTool.ts"

export const todoWriteSchema = toolSchema(
  "todo_write",
  "Create or replace the working task list of this conversation. It is your plan; the user sees it only as this tool call. Use it for any multi-step task, with items derived from what the user asked. Exactly one item is in_progress at a time. Call it again with the full updated list every time a status changes: each call replaces the previous list. Mark an item completed the moment it is done, never in a batch at the end, and never for something that failed or was skipped. Skip it for trivial single-step tasks.",
  {
    "todos*": list(
      record({
        "content*": text("Imperative and specific, under about 120 characters."),
        "status*": choice(["pending", "in_progress", "completed"]),
      }),
      "The complete task list (replaces the previous one). Order = execution order.",
    ),
  },
)

export const todoWrite: PageTool = {
  schemas: [todoWriteSchema],
  async run(_name, args, { chatId }) {
    const todos = normalizeTodos(args)
    if (!todos) {
      return toolError(
        "todo_write needs todos:[{content, status}] with at least one item - nothing usable was provided.",
      )
    }
    useAppStore.setState((state) => changeChat(state, chatId, { todos: keptTodos(todos) }))
    return { ok: true, result: todoWriteResult(todos) }
  },
}
