import { assert, test } from "vitest"
import { resolveLinkedChat } from "./askLinkedChat.ts"
import { formatQuestionAnswers } from "./questionAnswers.ts"
import { normalizeSignInRequest } from "./requestSignIn.ts"

test("a linked chat is found by id, title or an opening that no other has", () => {
  const chats = ["Research", "Results", "Budget"].map((title, index) => ({ id: `${index}`, title }))
  const found = (wanted: string) => resolveLinkedChat(chats, wanted)?.title
  assert.deepEqual(["1", " budget ", "bud", "Res", "resu", "", "x"].map(found), [
    "Results",
    "Budget",
    "Budget",
    undefined,
    "Results",
    undefined,
    undefined,
  ])
})

test("the answers to a card read as one message", () => {
  const questions = [
    { question: "Which?", header: "Pick", options: [] },
    { question: "Why?", options: [] },
  ]
  assert.equal(
    formatQuestionAnswers(questions, [["A", "B"]], [" and C ", " "]),
    "**Pick**: A; B; and C\n**Why?**: (no selection)",
  )
})

test("a sign-in needs a service, and asks for a username unless told not to", () => {
  assert.isNull(normalizeSignInRequest({ service: " " }))
  assert.deepEqual(normalizeSignInRequest({ service: "s".repeat(70), why: "", username: "false" }), {
    service: "s".repeat(60),
    username: true,
  })
  assert.isFalse(normalizeSignInRequest({ service: "s", username: false })?.username)
})
