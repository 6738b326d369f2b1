import { assert, beforeEach, test, vi } from "vitest"
import type { AutopilotQuestion } from "../../../common/records/autopilot.ts"

/** A host whose tasks ask, and the page as it is after it was loaded. */
async function loadPage(open: readonly AutopilotQuestion[] = []) {
  vi.resetModules()
  const heard: Record<string, (value: unknown) => void> = {}
  const hear = (name: string) => (callback: (value: unknown) => void) => {
    heard[name] = callback
    return () => {}
  }
  const answers: unknown[] = []
  vi.stubGlobal("pmr", {
    autopilot: {
      onConfirm: hear("ask"),
      onState: hear("tell"),
      snapshot: async () => ({ ok: true, questions: open }),
      answer: async (...answer: unknown[]) => {
        answers.push(answer)
      },
    },
  })
  const page = await import("./autopilotQuestions.ts")
  page.collectAutopilotQuestions()
  const waiting = () => page.useAutopilotQuestions.getState().queue.map((question) => question.question)
  return { ask: heard.ask!, tell: heard.tell!, answers, answer: page.answerQuestion, waiting }
}

beforeEach(() => vi.unstubAllGlobals())

test("a question keeps its place until it is answered, here or in another window", async () => {
  const { ask, tell, answer, answers, waiting } = await loadPage()
  const [tidy, pay, send] = ["Tidy up?", "Pay?", "Send?"].map((question) => ({ id: question, question }))
  for (const question of [tidy, pay, tidy, send, { id: "", question: "Who asks?" }]) ask(question)
  assert.deepEqual(waiting(), ["Tidy up?", "Pay?", "Send?"])
  tell({ questions: [tidy, send] })
  assert.deepEqual(waiting(), ["Tidy up?", "Send?"])
  answer("Tidy up?", true)
  assert.deepEqual([waiting(), answers], [["Send?"], [["Tidy up?", true]]])
})

test("a page that comes later asks what its tasks still wait for", async () => {
  const { waiting } = await loadPage([{ id: "a", question: "Delete?" }])
  await vi.waitFor(() => assert.deepEqual(waiting(), ["Delete?"]))
})
