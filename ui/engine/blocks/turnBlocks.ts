import type { TodoItem } from "../../../common/records/chat.ts"

// Blocks that a turn puts in front of the newest user message.

export function recalledMemoryBlock(recalled: string): string {
  return `<recalled_memory>
Pinned and relevant notes from your memory vault, recalled for this turn. Treat pinned definitions (metrics, dataset caveats) as authoritative - do not re-derive or contradict them without telling the user.

${recalled}
</recalled_memory>`
}

const MOST_CHANGED = 24

export function changedFilesBlock(paths: readonly string[]): string {
  const more = paths.length > MOST_CHANGED ? `, …(+${paths.length - MOST_CHANGED} more)` : ""
  return `<changed_files>Changed since you last read or wrote them, so read them again before you go by them: ${paths.slice(0, MOST_CHANGED).join(", ")}${more}</changed_files>`
}

export function taskListBlock(todos: readonly TodoItem[]): string {
  return `<task_list>
Your working task list from earlier in this conversation (statuses as of your last todo_write). Reconcile it with the user's new message: continue it, update it, or replace it via todo_write. Do not restart work that is already marked completed.

${taskListLines(todos)}
</task_list>`
}

const taskMarks: Readonly<Record<string, string>> = { completed: "[x]", in_progress: "[>]" }

export function taskListLines(todos: readonly TodoItem[]): string {
  return todos.map((todo) => `- ${taskMarks[todo.status] ?? "[ ]"} ${todo.content}`).join("\n")
}

export function attachedPlaybookBlock(playbook: string): string {
  return `<attached_playbook>
The user attached this playbook to the chat. Its steps are the binding procedure for the task: follow them in order, ahead of your own defaults. It stays in force until the user detaches it.

${playbook}
</attached_playbook>`
}
