import { assert, beforeEach, test, vi } from "vitest"
import type { AutopilotQuestion } from "../../../common/bridge/autopilot.ts"

/** A host whose tasks ask, and the page as it is after it was loaded. */
async function loadPage() {
  vi.resetModules()
  let ask: (question: AutopilotQuestion) => void = () => {}
  const answers: unknown[] = []
  vi.stubGlobal("pmr", {
    autopilot: {
      onConfirm: (callback: typeof ask) => {
        ask = callback
        return () => {}
      },
      answer: async (...answer: unknown[]) => {
        answers.push(answer)
      },
    },
  })
  const page = await import("./autopilotQuestions.ts")
  page.collectAutopilotQuestions()
  const waiting = () => page.useAutopilotQuestions.getState().queue.map((question) => question.question)
  return { ask, answers, answer: page.answerQuestion, waiting }
}

beforeEach(() => sessionStorage.clear())

test("a question asked again takes the place of the first, at the end", async () => {
  const { ask, waiting } = await loadPage()
  ask({ id: "a", question: "Delete?" })
  ask({ id: "b", question: "Send?" })
  ask({ id: "a", question: "Delete all?" })
  ask({ id: "", question: "Who asks?" })
  assert.deepEqual(waiting(), ["Send?", "Delete all?"])
})

test("an unanswered question survives that the page is loaded again", async () => {
  const before = await loadPage()
  before.ask({ id: "a", question: "Delete?" })
  before.ask({ id: "b", question: "Send?" })
  before.answer("a", true)
  assert.deepEqual(before.answers, [["a", true]])

  const after = await loadPage()
  assert.deepEqual(after.waiting(), ["Send?"])
})
