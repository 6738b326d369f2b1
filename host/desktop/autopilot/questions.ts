import { randomUUID } from "node:crypto"
import type { AutopilotQuestion } from "../../../common/bridge/autopilot.ts"

const REPEAT_MS = 30_000

interface OpenQuestion {
  readonly taskId: string
  readonly answer: (yes: boolean | null) => void
  readonly repeat: NodeJS.Timeout
}

/** The yes-or-no questions of running tasks. Each is shown again while nobody has answered, as windows come and go. */
export function createQuestions(show: (question: AutopilotQuestion) => void) {
  const open = new Map<string, OpenQuestion>()

  function settle(id: string, yes: boolean | null): void {
    const question = open.get(id)
    open.delete(id)
    clearInterval(question?.repeat)
    question?.answer(yes)
  }

  return {
    answer: (id: string, yes: boolean) => settle(id, yes === true),
    /** Null: the task has ended before an answer came. */
    ask(taskId: string, fields: Omit<AutopilotQuestion, "id">): Promise<boolean | null> {
      const question = { id: randomUUID(), ...fields }
      show(question)
      return new Promise((resolve) => {
        const repeat = setInterval(() => show(question), REPEAT_MS).unref()
        open.set(question.id, { taskId, answer: resolve, repeat })
      })
    },
    isOpen: (taskId: string) => [...open.values()].some((question) => question.taskId === taskId),
    /** The task has ended, so nobody waits any more. */
    drop(taskId: string): void {
      for (const [id, question] of open) if (question.taskId === taskId) settle(id, null)
    },
  }
}
