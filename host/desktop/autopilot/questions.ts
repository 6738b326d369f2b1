import { randomUUID } from "node:crypto"
import type { AutopilotQuestion } from "../../../common/records/autopilot.ts"

interface OpenQuestion {
  readonly taskId: string
  readonly question: AutopilotQuestion
  readonly answer: (yes: boolean | null) => void
}

/** The yes-or-no questions of running tasks. Each is shown once; a window that comes later asks for the list. */
export function createQuestions(show: (question: AutopilotQuestion) => void) {
  const open = new Map<string, OpenQuestion>()

  function settle(id: string, yes: boolean | null): void {
    const asked = open.get(id)
    open.delete(id)
    asked?.answer(yes)
  }

  return {
    answer: (id: string, yes: boolean) => settle(id, yes === true),
    /** Null: the task has ended before an answer came. */
    ask(taskId: string, fields: Omit<AutopilotQuestion, "id">): Promise<boolean | null> {
      const question = { id: randomUUID(), ...fields }
      show(question)
      return new Promise((answer) => void open.set(question.id, { taskId, question, answer }))
    },
    /** Oldest first. */
    list: () => [...open.values()].map(({ question }) => question),
    isOpen: (taskId: string) => [...open.values()].some((asked) => asked.taskId === taskId),
    /** The task has ended, so nobody waits any more. */
    drop(taskId: string): void {
      for (const [id, asked] of open) if (asked.taskId === taskId) settle(id, null)
    },
  }
}
