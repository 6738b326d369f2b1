import { asText, isRecord } from "../../../common/json.ts"
import type { TodoItem } from "../../../common/records/chat.ts"
import { listIn } from "./fencedBlocks.ts"

const MAX_TODOS = 30
const TODO_CONTENT_CHARS = 200

/** The task list of a `todo_write` call, or null when it holds no usable item. */
export function normalizeTodos(value: unknown): TodoItem[] | null {
  const candidates = listIn(value, "todos") ?? []
  const items = candidates.slice(0, MAX_TODOS).flatMap((candidate): TodoItem[] => {
    if (!isRecord(candidate)) return []
    const content = asText(candidate.content).trim().slice(0, TODO_CONTENT_CHARS)
    if (!content) return []
    const { status } = candidate
    return [{ content, status: status === "in_progress" || status === "completed" ? status : "pending" }]
  })
  return items.length ? items : null
}

export function todoWriteResult(todos: readonly TodoItem[]): string {
  const completed = todos.filter((todo) => todo.status === "completed").length
  const current = todos.find((todo) => todo.status === "in_progress")
  return JSON.stringify({ ok: true, saved: `${completed}/${todos.length} completed`, note: note() })

  function note(): string {
    if (current) {
      return `Task list updated. Continue with the in-progress item: "${current.content}". Do not mention the list in prose — just work it.`
    }
    return completed === todos.length
      ? "Task list updated - all items completed. Wrap up with your final report."
      : "Task list updated - no item is in_progress. Set exactly one item to in_progress and continue."
  }
}
