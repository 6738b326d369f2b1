import { assert, test } from "vitest"
import type { Chat, ChatMessage, MessageSegment } from "../../common/records/chat.ts"
import { chatSignature } from "./chatSignature.ts"

const minute = 60_000
const reply = (...segments: MessageSegment[]): ChatMessage => ({ id: "m", role: "assistant", segments, createdAt: 0 })
const text: MessageSegment = { kind: "text", text: "Two." }
const question: MessageSegment = { kind: "question", questions: [] }
const chat: Chat = {
  id: "a",
  projectId: "p",
  title: "Rows",
  model: "auto",
  messages: [reply(text)],
  artifacts: [],
  createdAt: 0,
  updatedAt: 5 * minute,
}

const changes: readonly [string, Partial<Chat>, boolean][] = [
  ["more text of an answer", { messages: [reply(text, text)], updatedAt: 5 * minute + 1 }, false],
  ["what a turn costs so far", { liveTurnCostUsd: 0.2 }, false],
  ["the last millisecond of the minute", { updatedAt: 6 * minute - 1 }, false],
  ["a new minute", { updatedAt: 6 * minute }, true],
  ["a question to the user", { messages: [reply(text, question)] }, true],
  ["an answered question", { messages: [reply({ ...question, answered: "Yes" })] }, false],
  [
    "a sign-in that waits for the user",
    { messages: [reply({ kind: "signin", request: { service: "Bank", why: "", window: "" } })] },
    true,
  ],
  ["another title", { title: "Columns" }, true],
  ["a new answer that nobody has read", { unread: true }, true],
]

for (const [name, change, isListed] of changes) {
  test(`${name} ${isListed ? "is" : "is not"} a reason to draw a list again`, () => {
    assert.equal(chatSignature({ ...chat, ...change }) !== chatSignature(chat), isListed)
  })
}
