import { asText, isRecord } from "../../../common/json.ts"
import type { TodoItem } from "../../../common/records/chat.ts"
import { listIn } from "./fencedBlocks.ts"

const MAX_TODOS = 30
const TODO_CONTENT_CHARS = 200

/** All items of a `todo_write` call, or null when it holds no usable one. */
export function normalizeTodos(value: unknown): TodoItem[] | null {
  const candidates = listIn(value, "todos") ?? []
  const items = candidates.flatMap((candidate): TodoItem[] => {
    if (!isRecord(candidate)) return []
    const content = asText(candidate.content).trim().slice(0, TODO_CONTENT_CHARS)
    if (!content) return []
    // Models have two words for it.
    const status = /^done$/i.test(asText(candidate.status)) ? "completed" : candidate.status
    return [{ content, status: status === "in_progress" || status === "completed" ? status : "pending" }]
  })
  return items.length ? items : null
}

/** As many as the chat keeps, in their order. What is done goes first. */
export function keptTodos(todos: readonly TodoItem[]): readonly TodoItem[] {
  let spare = todos.length - MAX_TODOS
  return todos.filter(({ status }) => status !== "completed" || spare-- <= 0).slice(0, MAX_TODOS)
}

/** Counts what the call has given, also when the chat keeps less. */
export function todoWriteResult(todos: readonly TodoItem[]): string {
  const left = todos.filter(({ status }) => status !== "completed").length - MAX_TODOS
  const rest =
    left > 0 ? ` The list holds ${MAX_TODOS} items, so pass the last ${left} again when others are done.` : ""
  const completed = todos.filter((todo) => todo.status === "completed").length
  const current = todos.find((todo) => todo.status === "in_progress")
  return JSON.stringify({ ok: true, saved: `${completed}/${todos.length} completed`, note: note() + rest })

  function note(): string {
    if (current) {
      return `Task list updated. Continue with the in-progress item: "${current.content}". Do not mention the list in prose — just work it.`
    }
    return completed === todos.length
      ? "Task list updated - all items completed. Wrap up with your final report."
      : "Task list updated - no item is in_progress. Set exactly one item to in_progress and continue."
  }
}
