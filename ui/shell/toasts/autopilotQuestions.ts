import { create } from "zustand"
import type { AutopilotQuestion } from "../../../common/bridge/autopilot.ts"
import { getBridge } from "../../bridge.ts"

const STORAGE_KEY = "pmr.autopilot.questions"

/**
 * The questions of running Autopilot tasks, oldest first. A task waits for its answer however long it takes, so the
 * queue outlives every view, and a reload of the page.
 */
export const useAutopilotQuestions = create<{ readonly queue: readonly AutopilotQuestion[] }>()(() => ({
  queue: readSaved(),
}))

/** Called once, before any view is shown. */
export function collectAutopilotQuestions(): void {
  getBridge()?.autopilot?.onConfirm?.((question) => {
    if (question?.id) keep([...others(question.id), question])
  })
}

export function answerQuestion(id: string, yes: boolean): void {
  keep(others(id))
  // The task goes on or gives up by itself; nothing here waits for it.
  getBridge()
    ?.autopilot?.answer?.(id, yes)
    .catch(() => {})
}

const others = (id: string) => useAutopilotQuestions.getState().queue.filter((question) => question.id !== id)

function keep(queue: readonly AutopilotQuestion[]): void {
  useAutopilotQuestions.setState({ queue })
  sessionStorage.setItem(STORAGE_KEY, JSON.stringify(queue))
}

function readSaved(): readonly AutopilotQuestion[] {
  try {
    const saved: unknown = JSON.parse(sessionStorage.getItem(STORAGE_KEY) ?? "[]")
    return Array.isArray(saved) ? saved : []
  } catch {
    return []
  }
}
