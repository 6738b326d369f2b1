import { create } from "zustand"
import type { AutopilotQuestion } from "../../../common/records/autopilot.ts"
import { getBridge } from "../../bridge.ts"
import { quietly } from "../../state/quietly.ts"

/**
 * The questions of running Autopilot tasks, oldest first. A task waits for its answer however long it takes, so the
 * queue outlives every view, and no question leaves its place before it is answered, here or in another window.
 */
export const useAutopilotQuestions = create<{ readonly queue: readonly AutopilotQuestion[] }>()(() => ({ queue: [] }))

/** Called once, before any view is shown. */
export function collectAutopilotQuestions(): void {
  const autopilot = getBridge()?.autopilot
  autopilot?.onConfirm?.(take)
  autopilot?.onState?.(({ questions }) => {
    if (questions) keepWhere(({ id }) => questions.some((open) => open.id === id))
  })
  // Those that were asked before this page was there.
  void quietly(autopilot?.snapshot?.()).then((snapshot) => snapshot?.questions?.forEach(take))
}

export function answerQuestion(id: string, yes: boolean): void {
  keepWhere((question) => question.id !== id)
  // The task goes on or gives up by itself; nothing here waits for it.
  void quietly(getBridge()?.autopilot?.answer?.(id, yes))
}

function take(question: AutopilotQuestion): void {
  const { queue } = useAutopilotQuestions.getState()
  if (!question?.id || queue.some(({ id }) => id === question.id)) return
  useAutopilotQuestions.setState({ queue: [...queue, question] })
}

function keepWhere(isOpen: (question: AutopilotQuestion) => boolean): void {
  const { queue } = useAutopilotQuestions.getState()
  const open = queue.filter(isOpen)
  if (open.length < queue.length) useAutopilotQuestions.setState({ queue: open })
}
